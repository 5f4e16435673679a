-- The trade register's tables as a load fills them: beside those in use, whose place they take when all is well.
-- Whatever compares texts here disregards case and marks; ș, ş and s are one letter.
-- Most indexes come after the rows (indexes.sql), which takes half the time.
SET NAMES utf8mb4;

DROP TABLE IF EXISTS onrc_stari_firma_new, onrc_reprezentanti_legali_new, onrc_reprezentanti_if_new,
  onrc_caen_autorizat_new, onrc_sucursale_alte_state_new, onrc_firme_new, onrc_nomenclator_stari_new,
  onrc_nomenclator_caen_new, onrc_nomenclator_versiune_caen_new, onrc_meta_new, onrc_localitati_new,
  onrc_geo_localitati_new, onrc_top_adrese_new;

CREATE TABLE onrc_firme_new (
  id INT AUTO_INCREMENT PRIMARY KEY,
  denumire VARCHAR(500) NOT NULL,
  cui VARCHAR(20),
  cod_inmatriculare VARCHAR(50) NOT NULL,
  data_inmatriculare VARCHAR(20),
  euid VARCHAR(50),
  forma_juridica VARCHAR(50),
  adr_tara VARCHAR(100),
  adr_judet VARCHAR(100),
  adr_localitate VARCHAR(200),
  adr_den_strada VARCHAR(300),
  adr_nr_strada VARCHAR(50),
  adr_bloc VARCHAR(50),
  adr_scara VARCHAR(20),
  adr_etaj VARCHAR(20),
  adr_apartament VARCHAR(50),
  adr_cod_postal VARCHAR(20),
  adr_sector VARCHAR(20),
  adr_completare VARCHAR(500),
  web VARCHAR(200),
  tara_firma_mama VARCHAR(100),
  -- Whether it has the state 1048: searches sort tens of thousands of firms by it.
  activa TINYINT(1) NOT NULL DEFAULT 0
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

-- A higher id is a later state.
CREATE TABLE onrc_stari_firma_new (
  id INT AUTO_INCREMENT PRIMARY KEY,
  cod_inmatriculare VARCHAR(50) NOT NULL,
  cod INT NOT NULL,
  KEY idx_cod_inm (cod_inmatriculare)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

CREATE TABLE onrc_reprezentanti_legali_new (
  id INT AUTO_INCREMENT PRIMARY KEY,
  cod_inmatriculare VARCHAR(50) NOT NULL,
  persoana_imputernicita VARCHAR(300) NOT NULL,
  calitate VARCHAR(200),
  data_nastere VARCHAR(20),
  localitate_nastere VARCHAR(200),
  judet_nastere VARCHAR(100),
  tara_nastere VARCHAR(100),
  localitate VARCHAR(200),
  judet VARCHAR(100),
  tara VARCHAR(100)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

CREATE TABLE onrc_reprezentanti_if_new (
  id INT AUTO_INCREMENT PRIMARY KEY,
  cod_inmatriculare VARCHAR(50) NOT NULL,
  nume VARCHAR(300) NOT NULL,
  data_nastere VARCHAR(20),
  localitate_nastere VARCHAR(200),
  judet_nastere VARCHAR(100),
  tara_nastere VARCHAR(100),
  calitate VARCHAR(200)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

CREATE TABLE onrc_caen_autorizat_new (
  id INT AUTO_INCREMENT PRIMARY KEY,
  cod_inmatriculare VARCHAR(50) NOT NULL,
  cod_caen VARCHAR(10) NOT NULL,
  ver_caen VARCHAR(10)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

CREATE TABLE onrc_sucursale_alte_state_new (
  id INT AUTO_INCREMENT PRIMARY KEY,
  cod_inmatriculare VARCHAR(50) NOT NULL,
  tip_unitate VARCHAR(50),
  denumire_sucursala VARCHAR(500),
  euid VARCHAR(50),
  cod_fiscal VARCHAR(50),
  tara VARCHAR(100)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

CREATE TABLE onrc_nomenclator_stari_new (
  cod INT PRIMARY KEY,
  denumire VARCHAR(500) NOT NULL
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

CREATE TABLE onrc_nomenclator_versiune_caen_new (
  cod INT PRIMARY KEY,
  descriere VARCHAR(100) NOT NULL
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

CREATE TABLE onrc_nomenclator_caen_new (
  id INT AUTO_INCREMENT PRIMARY KEY,
  sectiunea VARCHAR(10),
  subsectiunea VARCHAR(10),
  diviziunea VARCHAR(10),
  grupa VARCHAR(10),
  clasa VARCHAR(10) NOT NULL,
  denumire VARCHAR(500) NOT NULL,
  versiune_caen INT NOT NULL
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

CREATE TABLE onrc_meta_new (
  id INT AUTO_INCREMENT PRIMARY KEY,
  data_export VARCHAR(20) NOT NULL,
  imported_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  rows_firme INT DEFAULT 0,
  rows_stari INT DEFAULT 0,
  rows_repr INT DEFAULT 0,
  rows_caen INT DEFAULT 0
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

-- Every county and locality in which a firm was ever registered.
CREATE TABLE onrc_localitati_new (
  judet VARCHAR(100) NOT NULL,
  localitate VARCHAR(200) NOT NULL
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;

-- Explanations of activities come from a file of their own and outlive every load.
CREATE TABLE IF NOT EXISTS onrc_caen_note (
  clasa VARCHAR(10) NOT NULL,
  versiune_caen INT NOT NULL,
  include MEDIUMTEXT,
  include_de_asemenea MEDIUMTEXT,
  exclude MEDIUMTEXT,
  PRIMARY KEY (clasa, versiune_caen)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;

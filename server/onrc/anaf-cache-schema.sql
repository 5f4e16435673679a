-- The mirror of the tax authority's VAT payers, beside the trade register. The server makes both tables itself
-- where its user may; an operator can make them with this file.

CREATE TABLE IF NOT EXISTS anaf_companii (
  cui BIGINT UNSIGNED NOT NULL PRIMARY KEY,
  denumire VARCHAR(255),
  adresa VARCHAR(500),
  nr_reg_com VARCHAR(60),
  telefon VARCHAR(60),
  cod_postal VARCHAR(20),
  forma_juridica VARCHAR(150),
  judet VARCHAR(120),
  localitate VARCHAR(200),
  stare_inregistrare VARCHAR(160),
  scp_tva TINYINT(1) NOT NULL DEFAULT 0,
  data_inceput_tva DATE,
  data_sfarsit_tva DATE,
  status_tva_incasare TINYINT(1) NOT NULL DEFAULT 0,
  data_inceput_tva_inc DATE,
  data_sfarsit_tva_inc DATE,
  status_inactiv TINYINT(1) NOT NULL DEFAULT 0,
  data_inactivare DATE,
  data_reactivare DATE,
  status_split_tva TINYINT(1) NOT NULL DEFAULT 0,
  status_ro_e_factura VARCHAR(40),
  cifra_afaceri BIGINT,
  found TINYINT(1) NOT NULL DEFAULT 1,
  raw_json LONGTEXT,
  data_interogare DATE,
  synced_at DATETIME,
  updated_at TIMESTAMP NOT NULL DEFAULT CURRENT_TIMESTAMP ON UPDATE CURRENT_TIMESTAMP,
  KEY idx_denumire (denumire(100)),
  KEY idx_synced (synced_at),
  KEY idx_stare (stare_inregistrare(40)),
  KEY idx_scp_tva (scp_tva),
  KEY idx_inactiv (status_inactiv),
  KEY idx_found (found)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;

CREATE TABLE IF NOT EXISTS anaf_sync_runs (
  id INT AUTO_INCREMENT PRIMARY KEY,
  started_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
  finished_at DATETIME,
  batches INT NOT NULL DEFAULT 0,
  cuis_queried INT NOT NULL DEFAULT 0,
  found INT NOT NULL DEFAULT 0,
  not_found INT NOT NULL DEFAULT 0,
  errors INT NOT NULL DEFAULT 0,
  status VARCHAR(20) NOT NULL DEFAULT 'running',
  note VARCHAR(500),
  KEY idx_started (started_at)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;

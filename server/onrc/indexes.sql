-- The indexes of freshly loaded tables. Of full-text indexes a table takes one at a time.
-- "Com" is no English stop word in "ALFA COM SRL".
SET SESSION innodb_ft_enable_stopword = OFF;

ALTER TABLE onrc_firme_new
  ADD KEY idx_cui (cui),
  ADD KEY idx_cod_inm (cod_inmatriculare),
  ADD KEY idx_denumire (denumire(100)),
  ADD KEY idx_adr_loc (adr_judet(40), adr_localitate(80), adr_den_strada(80)),
  -- Whole columns: a part of a street's name is looked for in the index alone.
  ADD KEY idx_adresa (adr_judet, adr_localitate, adr_den_strada, adr_nr_strada);
ALTER TABLE onrc_firme_new ADD FULLTEXT KEY ft_denumire (denumire);

ALTER TABLE onrc_stari_firma_new ADD KEY idx_cod (cod);

ALTER TABLE onrc_reprezentanti_legali_new
  ADD KEY idx_cod_inm (cod_inmatriculare),
  ADD KEY idx_nume (persoana_imputernicita(100)),
  ADD KEY idx_data_nastere (data_nastere);
ALTER TABLE onrc_reprezentanti_legali_new ADD FULLTEXT KEY ft_persoana (persoana_imputernicita);

ALTER TABLE onrc_reprezentanti_if_new
  ADD KEY idx_cod_inm (cod_inmatriculare),
  ADD KEY idx_nume (nume(100)),
  ADD KEY idx_data_nastere (data_nastere);
ALTER TABLE onrc_reprezentanti_if_new ADD FULLTEXT KEY ft_nume (nume);

ALTER TABLE onrc_caen_autorizat_new
  ADD KEY idx_cod_inm (cod_inmatriculare),
  ADD KEY idx_caen (cod_caen);

ALTER TABLE onrc_sucursale_alte_state_new ADD KEY idx_cod_inm (cod_inmatriculare);

ALTER TABLE onrc_nomenclator_caen_new ADD KEY idx_clasa_ver (clasa, versiune_caen);
ALTER TABLE onrc_nomenclator_caen_new ADD FULLTEXT KEY ft_denumire (denumire);

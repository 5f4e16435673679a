-- Loads the names of states again, from a UTF-8 copy of their file: mysql --local-infile=1 corvanta_onrc
SET autocommit = 0;
DELETE FROM onrc_nomenclator_stari;
LOAD DATA LOCAL INFILE '/tmp/nomenclator-utf8.csv' INTO TABLE onrc_nomenclator_stari CHARACTER SET utf8mb4
  FIELDS TERMINATED BY '|' ESCAPED BY '' LINES TERMINATED BY '\r\n' IGNORE 1 LINES (cod, denumire);
COMMIT;
SELECT cod, denumire FROM onrc_nomenclator_stari WHERE cod IN (1048, 1049, 1052, 1053, 1097) ORDER BY cod;

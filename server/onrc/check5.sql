-- How the database finds the firms of an activity, active ones first.
EXPLAIN SELECT f.denumire, f.cod_inmatriculare FROM onrc_caen_autorizat c
  JOIN onrc_firme f ON f.cod_inmatriculare = c.cod_inmatriculare
  WHERE c.cod_caen = '6201'
  ORDER BY f.activa DESC LIMIT 5;

-- The indexes of authorised activities.
SHOW INDEX FROM onrc_caen_autorizat;

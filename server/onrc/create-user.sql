-- The application's user: reads the register and writes the mirror of the tax authority. From this folder, with
-- the password of ONRC_DB_PASS:
--
--   mysql corvanta_onrc
--   > SET @password = '...';
--   > SOURCE create-user.sql
SOURCE anaf-cache-schema.sql

SET @statement = CONCAT("CREATE USER IF NOT EXISTS 'corvanta_onrc'@'localhost' IDENTIFIED BY ", QUOTE(@password));
PREPARE create_user FROM @statement;
EXECUTE create_user;
DEALLOCATE PREPARE create_user;

-- Of the database in use.
GRANT SELECT ON * TO 'corvanta_onrc'@'localhost';
GRANT INSERT, UPDATE ON anaf_companii TO 'corvanta_onrc'@'localhost';
GRANT INSERT, UPDATE ON anaf_sync_runs TO 'corvanta_onrc'@'localhost';
FLUSH PRIVILEGES;

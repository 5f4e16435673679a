/**
 * Defines the tables for keys that belong to one firm of a user, for jobs with their files and
 * result, and for a watched folder with the files seen in it.
 */
export const mcpCheiFirma = `CREATE TABLE IF NOT EXISTS mcp_chei_firma (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  cui VARCHAR(20) NOT NULL,
  label VARCHAR(100),
  api_key VARCHAR(80) NOT NULL UNIQUE,
  created_at VARCHAR(30)
)`;

export const apiJobs = `CREATE TABLE IF NOT EXISTS api_jobs (
  id VARCHAR(36) PRIMARY KEY,
  user_id INT NOT NULL,
  status VARCHAR(20) NOT NULL DEFAULT 'in_lucru',
  fisiere LONGTEXT,
  rezultat LONGTEXT,
  created_at DATETIME DEFAULT NOW(),
  finished_at DATETIME
)`;

export const watchConfig = `CREATE TABLE IF NOT EXISTS watch_config (
  user_id INT NOT NULL PRIMARY KEY,
  folder TEXT,
  enabled TINYINT(1) DEFAULT 0,
  last_run_at VARCHAR(30),
  last_summary LONGTEXT,
  updated_at VARCHAR(30)
)`;

export const watchFiles = `CREATE TABLE IF NOT EXISTS watch_files (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  hash VARCHAR(64),
  file_path TEXT,
  file_name VARCHAR(255),
  tip VARCHAR(20),
  cui VARCHAR(20),
  perioada VARCHAR(20),
  status VARCHAR(20),
  import_id INT,
  fingerprint VARCHAR(64),
  message TEXT,
  seen_at VARCHAR(30),
  processed_at VARCHAR(30)
)`;

/**
 * Not unique, so the table itself accepts the same hash twice for one user. As `user_id` leads, it
 * also serves a search for all files of a user.
 */
export const integrationIndexes = ['CREATE INDEX idx_watch_files_user_hash ON watch_files(user_id, hash)'];

/** `running` names the job while it runs: its unique key is what keeps a job from overlapping itself. */
export const jobRuns = `CREATE TABLE IF NOT EXISTS job_runs (
  id INT AUTO_INCREMENT PRIMARY KEY,
  job VARCHAR(60) NOT NULL,
  running VARCHAR(60) UNIQUE,
  started_at DATETIME NOT NULL,
  seen_at DATETIME NOT NULL,
  ended_at DATETIME,
  outcome VARCHAR(20),
  error TEXT
)`;

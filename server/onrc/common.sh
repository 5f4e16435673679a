# What the scripts of the trade register share. The server's address is that of the client programs:
# MYSQL_HOST, MYSQL_TCP_PORT, MYSQL_UNIX_PORT.

DB=${ONRC_DB:-corvanta_onrc}
if ! [[ $DB =~ ^[A-Za-z0-9_]+$ ]]; then
  echo "ONRC_DB invalid: $DB" >&2
  exit 1
fi

# Prepares `client`; the password goes through a file in the given folder that only the operator can read.
open_client() {
  local options=$1/client.cnf password=$MYSQL_PASS
  password=${password//\\/\\\\}
  password=${password//\"/\\\"}
  (
    umask 077
    printf '[client]\nuser="%s"\npassword="%s"\n' "${MYSQL_USER:-root}" "$password" >"$options"
  )
  client=(mysql "--defaults-extra-file=$options" --default-character-set=utf8mb4 --local-infile=1)
}

# The SQL that gathers the addresses with the most firms: from which table, into which.
top_adrese_sql() {
  local parts='adr_judet, adr_localitate, adr_den_strada, adr_nr_strada, adr_bloc, adr_scara, adr_apartament'
  cat <<SQL
DROP TABLE IF EXISTS $2;
CREATE TABLE $2 (
  id INT AUTO_INCREMENT PRIMARY KEY,
  adr_judet VARCHAR(100),
  adr_localitate VARCHAR(200),
  adr_den_strada VARCHAR(300),
  adr_nr_strada VARCHAR(50),
  adr_bloc VARCHAR(50),
  adr_scara VARCHAR(20),
  adr_apartament VARCHAR(50),
  nr_firme INT NOT NULL
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;
INSERT INTO $2 ($parts, nr_firme)
  SELECT $parts, COUNT(*) AS nr FROM $1
  WHERE adr_judet <> '' AND adr_localitate <> '' AND adr_den_strada <> ''
  GROUP BY $parts HAVING nr >= 10 ORDER BY nr DESC LIMIT 500;
SQL
}

#!/usr/bin/env bash
# Loads a monthly data set of the trade register: import-onrc.sh /root/onrc-data/2026.04
#
#   MYSQL_PASS (required), MYSQL_USER (root)       who loads; may create databases and load local files
#   MYSQL_HOST, MYSQL_TCP_PORT, MYSQL_UNIX_PORT    where
#   ONRC_DB (corvanta_onrc), WORK_BASE (/root/onrc-work)
#
# The register in use answers until the new one is whole, and stays when anything goes wrong.
set -uo pipefail

if [ -z "${MYSQL_PASS+set}" ]; then
  echo 'MYSQL_PASS env var required' >&2
  exit 1
fi
here=$(cd "$(dirname "${BASH_SOURCE[0]}")" && pwd)
# shellcheck source=common.sh
source "$here/common.sh"

source_folder=${1:-/root/onrc-data/2026.04}
source_folder=${source_folder%/}
label=$(basename -- "$source_folder")
if ! [[ $label =~ ^[0-9]{4}\.[0-9]{2}$ ]]; then
  echo "Dosarul trebuie să se numească AAAA.LL: $label" >&2
  exit 1
fi

tables=(onrc_stari_firma onrc_reprezentanti_legali onrc_reprezentanti_if onrc_caen_autorizat
  onrc_sucursale_alte_state onrc_firme onrc_nomenclator_stari onrc_nomenclator_caen
  onrc_nomenclator_versiune_caen onrc_meta onrc_localitati)
aggregates=(onrc_geo_localitati onrc_top_adrese)
# Those that take their place at the end: an aggregate only when it could be gathered.
ready=("${tables[@]}")

main() {
  work_base=${WORK_BASE:-/root/onrc-work}
  mkdir -p "$work_base" || exit 1
  # The programs that this script starts hold the lock too: a load that was killed ends before the next begins.
  exec 9>"$work_base/import-$DB.lock"
  if ! flock -n 9; then
    echo 'Un import ONRC rulează deja.' >&2
    exit 1
  fi
  # What a killed load left behind.
  rm -rf "$work_base/import-$DB".??????
  work=$(mktemp -d "$work_base/import-$DB.XXXXXX") || exit 1
  trap clean_up EXIT
  trap 'exit 143' TERM
  trap 'exit 130' INT
  open_client "$work"

  banner "  ONRC Import — $label" "  Source: $source_folder" "  Work:   $work" "  DB:     $DB"
  echo '[1/4] Copying CSVs...'
  copy_files || fail 'Fișierele nu au putut fi copiate.'
  each_file is_whole_file || fail 'Un fișier nu este întreg sau are alte coloane.'
  echo '[2/4] Applying schema...'
  apply_schema || fail 'Tabelele noi nu au putut fi create.'
  echo '[3/4] Loading data (LOCAL INFILE)...'
  load_data || fail 'Datele nu au putut fi încărcate.'
  is_sound || fail 'Fișierele nu au forma așteptată: firmele nu au stări, denumiri de stări sau reprezentanți.'
  is_whole || fail 'Sunt mult mai puține firme, stări, reprezentanți sau activități decât în registrul de acum.'
  echo '[4/4] Statistici import:'
  show_counts || true
  echo '[5/5] Agregate geografice (firme active pe localitate)...'
  gather_localities
  gather_addresses
  take_over || fail 'Registrul nou nu a putut lua locul celui vechi.'
  banner "  Import COMPLET — $label"
}

fail() {
  echo "EROARE: $1 Registrul vechi rămâne." >&2
  exit 1
}

clean_up() {
  if [ -n "${has_new_tables:-}" ]; then
    local all=("${tables[@]}" "${aggregates[@]}")
    sql "DROP TABLE IF EXISTS $(listed "${all[@]/%/_new}")"
  fi
  rm -rf "$work"
}

banner() {
  local line
  line=$(printf '═%.0s' {1..47})
  printf '%s\n' "$line" "$@" "$line"
}

# "a, b, c"
listed() {
  local IFS=,
  echo "$*"
}

sql() {
  "${client[@]}" "$DB" --execute "$1" "${@:2}"
}

copy_files() {
  local file name
  for file in "$source_folder"/*.csv; do
    name=$(basename -- "$file")
    if [ "$name" = 5nomenclator_stari_firma.csv ]; then
      iconv -f CP1250 -t UTF-8 -- "$file" >"$work/$name" || return 1
      echo "  ✓ $name (CP1250 → UTF-8)"
    else
      # In another code page every ă would become a question mark, and the database would say nothing.
      if ! head -n 5000 -- "$file" | iconv -f UTF-8 -t UTF-8 >/dev/null; then
        echo "  ✗ $name nu este UTF-8" >&2
        return 1
      fi
      sed $'1s/^\xEF\xBB\xBF//' -- "$file" >"$work/$name" || return 1
      echo "  ✓ $name ($(du -h -- "$work/$name" | cut -f1), UTF-8 BOM stripped)"
    fi
  done
}

apply_schema() {
  "${client[@]}" --execute \
    "CREATE DATABASE IF NOT EXISTS \`$DB\` CHARACTER SET utf8mb4 COLLATE utf8mb4_unicode_ci" || return 1
  has_new_tables=1
  "${client[@]}" "$DB" <"$here/schema.sql"
}

# Hands each file to a function: its name, table, columns, separator, assignments.
each_file() {
  "$1" 5nomenclator_stari_firma.csv onrc_nomenclator_stari 'cod, denumire' '|' &&
    # Firms without a company code carry zeros.
    "$1" od_firme.csv onrc_firme 'denumire, @cui, cod_inmatriculare, data_inmatriculare, euid, forma_juridica,
      adr_tara, adr_judet, adr_localitate, adr_den_strada, adr_nr_strada, adr_bloc, adr_scara, adr_etaj,
      adr_apartament, adr_cod_postal, adr_sector, adr_completare, web, tara_firma_mama' '^' \
      "SET cui = IF(@cui REGEXP '[1-9]', @cui, '')" &&
    "$1" od_stare_firma.csv onrc_stari_firma 'cod_inmatriculare, cod' &&
    "$1" od_reprezentanti_legali.csv onrc_reprezentanti_legali 'cod_inmatriculare, persoana_imputernicita,
      calitate, data_nastere, localitate_nastere, judet_nastere, tara_nastere, localitate, judet, tara' &&
    "$1" od_reprezentanti_if.csv onrc_reprezentanti_if 'cod_inmatriculare, nume, data_nastere,
      localitate_nastere, judet_nastere, tara_nastere, calitate' &&
    "$1" od_caen_autorizat.csv onrc_caen_autorizat 'cod_inmatriculare, cod_caen, ver_caen' &&
    "$1" od_sucursale_alte_state_membre.csv onrc_sucursale_alte_state 'cod_inmatriculare, tip_unitate,
      denumire_sucursala, euid, cod_fiscal, tara' &&
    "$1" n_versiune_caen.csv onrc_nomenclator_versiune_caen 'cod, descriere' &&
    "$1" n_caen.csv onrc_nomenclator_caen 'sectiunea, subsectiunea, diviziunea, grupa, clasa, denumire,
      versiune_caen'
}

# A further column would shift all that follow it, others may have changed places, a download that broke off ends in
# the middle of a line, and one that was resumed wrongly may hold everything twice.
is_whole_file() {
  local commas separators
  if [ ! -f "$work/$1" ]; then
    echo "  ✗ $1 lipsește" >&2
    return 1
  fi
  commas=$(tr -cd , <<<"$3") separators=$(head -n 1 -- "$work/$1" | tr -cd "${4:-^}")
  if [ ${#separators} != ${#commas} ]; then
    echo "  ✗ $1 are $((${#separators} + 1)) coloane în loc de $((${#commas} + 1))" >&2
    return 1
  fi
  local columns titles i title
  IFS=, read -ra columns <<<"$(tr -d '@ \n' <<<"$3")"
  IFS=${4:-^} read -ra titles <<<"$(head -n 1 -- "$work/$1" | tr -d ' \r' | tr '[:upper:]' '[:lower:]')"
  for i in "${!titles[@]}"; do
    title=${titles[i]%_autorizat}
    # A title that nobody knows is taken for the column that stands there.
    if [ "$title" != "${columns[i]}" ] && [[ " ${columns[*]} " == *" $title "* ]]; then
      echo "  ✗ $1 are coloanele în altă ordine: „$title” stă pe locul $((i + 1))" >&2
      return 1
    fi
  done
  if [ "$(tail -c 2 -- "$work/$1" | od -An -tx1)" != ' 0d 0a' ]; then
    echo "  ✗ $1 este întrerupt: ultimul rând nu e întreg" >&2
    return 1
  fi
  if comes_twice "$work/$1"; then
    echo "  ✗ $1 are rândurile de două ori" >&2
    return 1
  fi
}

# Whether each of a file's first hundred rows comes again: single ones may.
comes_twice() {
  LC_ALL=C awk 'NR == 1 { next }
    $0 in times { if (++times[$0] == 2) again += 1; next }
    NR <= 101 { times[$0] = 1; rows += 1 }
    END { exit !(rows > 0 && again == rows) }' "$1"
}

# Values are what stands between two separators: neither quotes nor backslashes mean anything.
load_file() {
  local separator=${4:-^}
  echo "LOAD DATA LOCAL INFILE '$1' INTO TABLE $2_new CHARACTER SET utf8mb4
    FIELDS TERMINATED BY '$separator' ESCAPED BY '' LINES TERMINATED BY '\\r\\n' IGNORE 1 LINES ($3) ${5:-};"
}

load_data() {
  # File names are relative to the work folder, whose own name so never becomes SQL.
  cd "$work" || return 1
  {
    echo "SET time_zone = '+00:00'; SET autocommit = 0, unique_checks = 0, foreign_key_checks = 0;"
    each_file load_file
    # The order of the join is given: about tables so new the database knows nothing.
    echo "UPDATE onrc_firme_new f STRAIGHT_JOIN onrc_stari_firma_new s FORCE INDEX (idx_cod_inm)
        ON s.cod_inmatriculare = f.cod_inmatriculare AND s.cod = 1048 SET f.activa = 1;
      COMMIT; SET unique_checks = 1, foreign_key_checks = 1, autocommit = 1;"
    cat "$here/indexes.sql"
    echo "
      INSERT INTO onrc_localitati_new SELECT DISTINCT adr_judet, adr_localitate FROM onrc_firme_new
        WHERE adr_judet <> '' AND adr_localitate <> '';
      INSERT INTO onrc_meta_new (data_export, rows_firme, rows_stari, rows_repr, rows_caen) SELECT '$label',
        (SELECT COUNT(*) FROM onrc_firme_new), (SELECT COUNT(*) FROM onrc_stari_firma_new),
        (SELECT COUNT(*) FROM onrc_reprezentanti_legali_new), (SELECT COUNT(*) FROM onrc_caen_autorizat_new);"
  } | "${client[@]}" "$DB"
}

# The database reports no error about files with other separators or line ends: it reads rows that belong to nobody.
is_sound() {
  [ "$(value 'SELECT EXISTS (SELECT 1 FROM onrc_firme_new WHERE activa = 1)
    AND EXISTS (SELECT 1 FROM onrc_nomenclator_stari_new WHERE cod = 1048)
    AND EXISTS (SELECT 1 FROM onrc_reprezentanti_legali_new r STRAIGHT_JOIN onrc_firme_new f
      ON f.cod_inmatriculare = r.cod_inmatriculare)')" = 1 ]
}

# Firms stay in the register when they are struck off, so a much smaller one comes from a file that was cut.
is_whole() {
  sql 'CREATE TABLE IF NOT EXISTS onrc_meta LIKE onrc_meta_new' || return 1
  [ "$(value 'SELECT COUNT(*) FROM onrc_meta a JOIN onrc_meta_new n ON n.rows_firme < a.rows_firme * 0.8
    OR n.rows_stari < a.rows_stari * 0.8 OR n.rows_repr < a.rows_repr * 0.8 OR n.rows_caen < a.rows_caen * 0.8')" = 0 ]
}

show_counts() {
  local counts='' name table
  while read -r name table; do
    counts+="${counts:+ UNION ALL }SELECT '$name' AS tabel, COUNT(*) AS rows_count FROM ${table}_new"
  done <<'END'
firme onrc_firme
stari onrc_stari_firma
repr_legali onrc_reprezentanti_legali
repr_if onrc_reprezentanti_if
caen onrc_caen_autorizat
sucursale onrc_sucursale_alte_state
nomenclator_stari onrc_nomenclator_stari
nomenclator_caen onrc_nomenclator_caen
nomenclator_versiune_caen onrc_nomenclator_versiune_caen
END
  sql "ANALYZE TABLE $(listed "${tables[@]/%/_new}")" >/dev/null
  sql "$counts" --table
}

gather_localities() {
  if sql "
    CREATE TABLE onrc_geo_localitati_new (
      judet VARCHAR(120) NOT NULL,
      localitate VARCHAR(220) NOT NULL,
      active_count INT NOT NULL,
      KEY idx_judet (judet)
    ) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;
    INSERT INTO onrc_geo_localitati_new SELECT f.adr_judet, f.adr_localitate, COUNT(*) FROM onrc_firme_new f
      WHERE f.adr_judet <> '' AND f.adr_localitate <> '' AND f.activa = 1
      GROUP BY f.adr_judet, f.adr_localitate"; then
    echo "  onrc_geo_localitati: $(value 'SELECT COUNT(*) FROM onrc_geo_localitati_new') localitati"
    ready+=(onrc_geo_localitati)
  else
    echo '  ATENTIE: agregarea geo a esuat (necritic)'
  fi
}

gather_addresses() {
  if sql "$(top_adrese_sql onrc_firme_new onrc_top_adrese_new)"; then
    local count most
    read -r count most <<<"$(value 'SELECT COUNT(*), COALESCE(MAX(nr_firme), 0) FROM onrc_top_adrese_new')"
    echo "  onrc_top_adrese: $count adrese (max $most firme)"
    ready+=(onrc_top_adrese)
  else
    echo '  ATENTIE: agregarea top adrese a esuat (necritic)'
  fi
}

value() {
  sql "$1" --batch --skip-column-names
}

# All tables change places in one step. An aggregate that could not be gathered keeps its table.
take_over() {
  local table missing='' moves=()
  for table in "${ready[@]}"; do
    missing+="CREATE TABLE IF NOT EXISTS $table LIKE ${table}_new;"
    moves+=("$table TO ${table}_old" "${table}_new TO $table")
  done
  local old
  old=$(listed "${ready[@]/%/_old}")
  sql "DROP TABLE IF EXISTS $old; $missing" && sql "RENAME TABLE $(listed "${moves[@]}")" || return 1
  sql "DROP TABLE IF EXISTS $old" || echo '  ATENTIE: tabelele vechi nu au putut fi șterse (necritic)'
}

main

#!/usr/bin/env bash
# Gathers the addresses with the most firms again, without a load. Settings as for import-onrc.sh.
set -euo pipefail

if [ -z "${MYSQL_PASS+set}" ]; then
  echo 'MYSQL_PASS env var required' >&2
  exit 1
fi
# shellcheck source=common.sh
source "$(dirname "${BASH_SOURCE[0]}")/common.sh"
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
open_client "$work"

echo "Reconstruiesc onrc_top_adrese în $DB (poate dura 1-3 minute)…"
"${client[@]}" "$DB" <<SQL
$(top_adrese_sql onrc_firme onrc_top_adrese_rebuilt)
CREATE TABLE IF NOT EXISTS onrc_top_adrese LIKE onrc_top_adrese_rebuilt;
GRANT SELECT ON onrc_top_adrese TO 'corvanta_onrc'@'localhost';
DROP TABLE IF EXISTS onrc_top_adrese_replaced;
RENAME TABLE onrc_top_adrese TO onrc_top_adrese_replaced, onrc_top_adrese_rebuilt TO onrc_top_adrese;
DROP TABLE onrc_top_adrese_replaced;
SQL
read -r count most <<<"$("${client[@]}" "$DB" --batch --skip-column-names \
  --execute 'SELECT COUNT(*), COALESCE(MAX(nr_firme), 0) FROM onrc_top_adrese')"
echo "Gata: $count adrese, maximul $most firme la o adresă"

#!/usr/bin/env bash
# Makes the tables of the tax authority's mirror, for an application whose own user may not.
#
#   ENV_FILE      the server's settings, with ONRC_MYSQL_PASS (the .env of this installation)
#   SCHEMA_FILE   /root/anaf-cache-schema.sql
#   ONRC_DB, MYSQL_USER as for import-onrc.sh
set -euo pipefail

here=$(cd "$(dirname "${BASH_SOURCE[0]}")" && pwd)
# shellcheck source=common.sh
source "$here/common.sh"
ENV_FILE=${ENV_FILE:-$here/../../.env}
line=$(grep -m 1 '^ONRC_MYSQL_PASS=' "$ENV_FILE" || true)
if [ -z "$line" ]; then
  echo "ERROR: ONRC_MYSQL_PASS not found in $ENV_FILE" >&2
  exit 1
fi
MYSQL_PASS=$(sed -E "s/^[^=]*=//; s/\r\$//; s/^\"(.*)\"\$/\1/; s/^'(.*)'\$/\1/" <<<"$line")

work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
open_client "$work"
"${client[@]}" "$DB" <"${SCHEMA_FILE:-/root/anaf-cache-schema.sql}"
"${client[@]}" "$DB" --table --execute "SHOW TABLES LIKE 'anaf\\_%'; SHOW COLUMNS FROM anaf_companii"
echo DONE

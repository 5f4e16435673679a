# Sends a monthly data set of the trade register from a Windows workstation to the server and loads it there.
#
#   .\deploy-onrc.ps1 -SourceDir C:\onrc\2026.04             with its files
#   .\deploy-onrc.ps1 -SourceDir C:\onrc\2026.04 -SkipData   they are there already
param(
  [string]$SourceDir = 'C:\onrc\2026.04',
  [switch]$SkipData
)
$ErrorActionPreference = 'Stop'

# Where the register is.
$Server = if ($env:ONRC_SERVER) { $env:ONRC_SERVER } else { 'root@corvanta.ro' }

function Invoke-Checked([string]$Program, [string[]]$Arguments) {
  & $Program @Arguments
  if ($LASTEXITCODE -ne 0) { throw "$Program ended with status $LASTEXITCODE" }
}

if (-not (Test-Path -LiteralPath $SourceDir -PathType Container)) {
  Write-Error "Source directory not found: $SourceDir" -ErrorAction Continue
  exit 1
}
$Label = Split-Path -Leaf $SourceDir
if ($Label -notmatch '^\d{4}\.\d{2}$') { throw "The folder must be named YYYY.MM: $Label" }
$Target = "/tmp/onrc/$Label"

Invoke-Checked ssh @($Server, 'mkdir -p /root/onrc')
foreach ($Script in 'schema.sql', 'indexes.sql', 'common.sh', 'import-onrc.sh') {
  Invoke-Checked scp @((Join-Path $PSScriptRoot $Script), "${Server}:/root/onrc/")
}
Invoke-Checked ssh @($Server, "sed -i 's/\r`$//' /root/onrc/*.sh /root/onrc/*.sql && chmod +x /root/onrc/import-onrc.sh")

if (-not $SkipData) {
  Invoke-Checked ssh @($Server, "rm -rf $Target && mkdir -p $Target")
  foreach ($File in Get-ChildItem -LiteralPath $SourceDir -Filter *.csv) {
    Write-Host ('{0} ({1:N1} MB)' -f $File.Name, ($File.Length / 1MB))
    Invoke-Checked scp @($File.FullName, "${Server}:$Target/")
  }
}

# The database's password is asked for there and stands on no command line.
Invoke-Checked ssh @('-t', $Server, "read -rsp 'MYSQL_PASS: ' MYSQL_PASS; echo; export MYSQL_PASS; /root/onrc/import-onrc.sh $Target")

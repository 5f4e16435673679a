// Measures import, checks and deletion of a large audit file on both back ends, then the comparison with e-invoices and the trade register; see bench/.
import { home, installPackages, run } from './workshop.mjs';

process.chdir(home);
installPackages();
// The loader that compiles on the way would count among the server's memory.
run('node', ['node_modules/typescript/bin/tsc', '-p', 'tsconfig.bench.json']);
run('node', ['--import', 'tsx', 'bench/index.ts', ...process.argv.slice(2)]);

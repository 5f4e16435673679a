// Measures import, checks and deletion of a large audit file on both back ends, then the comparison with e-invoices and the trade register; see bench/.
import { home, installPackages, run } from './workshop.mjs';

process.chdir(home);
installPackages();
run('node', ['--import', 'tsx', 'bench/index.ts', ...process.argv.slice(2)]);
run('node', ['--import', 'tsx', 'bench/crossCheck.ts']);
run('node', ['--import', 'tsx', 'bench/register.ts']);
run('node', ['--import', 'tsx', 'bench/products.ts']);

// The desktop program from the sources: builds what is stale, then opens its window.
import { build, home, installPackages } from './workshop.mjs';

process.chdir(home);
installPackages();
build();
await import('../build/desktop/main.js');

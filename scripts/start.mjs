// From a fresh checkout to a running server: installs, builds, sets up what is missing, then serves.
import { build, home, installPackages, writeFirstSettings } from './workshop.mjs';

process.chdir(home);
installPackages();
build();
writeFirstSettings();
await import('../build/server/scripts/start.js');

// Builds what is stale: everything, or the parts named (`node scripts/build.mjs client`).
import { build, installPackages } from './workshop.mjs';

installPackages();
build(process.argv.length > 2 ? process.argv.slice(2) : undefined);

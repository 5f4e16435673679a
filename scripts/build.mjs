import { build, installPackages } from './workshop.mjs';

installPackages();
build();

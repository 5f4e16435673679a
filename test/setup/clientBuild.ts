import { execFileSync } from 'node:child_process';

/** The browser tests see the client as users get it. */
export default function buildClient(): void {
  execFileSync('node', ['scripts/build.mjs', 'brand', 'client'], { stdio: 'inherit' });
}

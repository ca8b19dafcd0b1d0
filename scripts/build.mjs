/*
 * Builds the application into an emptied `dist`, once the import of `layers.mjs` has checked the
 * layers: a fault there ends the process before anything is deleted.
 */
import { rmSync } from 'node:fs';
import { buildApplication } from './build-application.mjs';
import './layers.mjs';

console.log('Building Orvel.');
rmSync('dist', { recursive: true, force: true });
await buildApplication('dist');

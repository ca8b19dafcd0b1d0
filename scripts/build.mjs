import { rmSync } from 'node:fs';
import { buildApplication } from './build-application.mjs';
import './layers.mjs';

rmSync('dist', { recursive: true, force: true });
await buildApplication('dist');

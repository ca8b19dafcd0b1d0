/*
 * Passes 2 to playShare as the module loads, a number its siblings leave to it.
 */
import { playShare } from './seeds';

playShare(2);

/*
 * Calls playShare with 1 on load; its three siblings pass 2 to 4.
 */
import { playShare } from './seeds';

playShare(1);

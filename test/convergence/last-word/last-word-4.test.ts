/*
 * Starts playShare with 4 at import, the highest number among the four sibling files.
 */
import { playShare } from './seeds';

playShare(4);

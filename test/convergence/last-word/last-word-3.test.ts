/*
 * Hands playShare the number 3 on import, distinct from the 1, 2 and 4 of its siblings.
 */
import { playShare } from './seeds';

playShare(3);

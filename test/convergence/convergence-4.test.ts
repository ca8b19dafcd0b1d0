/*
 * Registers the shared history tests with 4 as their argument.
 */
import { testHistories } from './histories';

testHistories(4);

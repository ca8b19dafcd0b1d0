/*
 * Registers the shared history tests with 3 as their argument.
 */
import { testHistories } from './histories';

testHistories(3);

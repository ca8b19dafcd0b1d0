/*
 * Registers the shared history tests with 1 as their argument.
 */
import { testHistories } from './histories';

testHistories(1);

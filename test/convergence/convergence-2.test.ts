/*
 * Registers the shared history tests with 2 as their argument.
 */
import { testHistories } from './histories';

testHistories(2);

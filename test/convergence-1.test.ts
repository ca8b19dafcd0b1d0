/*
 * Runs the shared history tests, passing 1 as their argument.
 */
import { testHistories } from './convergence/histories';

testHistories(1);

export { disposeScheduler, startScheduler } from './scheduler';

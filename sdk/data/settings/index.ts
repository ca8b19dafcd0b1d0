export * from './app-settings';
export * from './names';
export * from './pending-writes';
export * from './persistent-var';
export * from './persistent-vars-table';

export * from './app-settings';
export * from './names';
export * from './persistent-var';
export * from './persistent-vars-table';

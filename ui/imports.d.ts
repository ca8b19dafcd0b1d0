// Imported for their effect only.
declare module '*.css';
declare module 'bootstrap';

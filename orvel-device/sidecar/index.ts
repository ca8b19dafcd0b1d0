export * from './find-sidecar';
export * from './sidecar-channel';
export * from './web-rtc-sidecar';

export * from './code';
export * from './confirmation';
export * from './constants';
export * from './cpace';
export * from './credentials';
export * from './elements';
export * from './pake';
export * from './receipt';
export {
  derivePairingSessionKeys,
  derivePairingWebSocketToken,
  type PairingSessionKeys,
} from './session-keys';
export * from './signaller-calls';
export * from './signals';
export * from './state';
export * from './transcript';
export * from './words';

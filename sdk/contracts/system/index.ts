export * from './identity';
export * from './identity-shape';
export * from './invites';
export * from './invites-shape';

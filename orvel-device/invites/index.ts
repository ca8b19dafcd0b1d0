export * from './invites-service';

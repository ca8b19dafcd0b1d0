export type { NotificationMailbox } from './courier';
export * from './notifications-service';

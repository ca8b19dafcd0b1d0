import { setupConsoleLogsProxy } from '../sdk/logging/console-proxy';

// A module of its own, so that it has run before the others load and may log.
setupConsoleLogsProxy('ui');

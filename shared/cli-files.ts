// What the host leaves for the command-line tool. The paths begin at the user's home folder.

export const CLI_AUTH_PATH = 'orvel/cli/cli-auth.json';

export interface CliAuth {
  port: number;
  token: string;
  dbAccessEnabled: boolean;
}

export const DB_ACCESS_IS_OFF =
  'Database access is not enabled. Enable it from the Orvel app menu: File → Enable CLI Database Access';

export const CLI_CONFIG_PATH = 'orvel/cli-config.json';

export interface CliConfig {
  /** The place of the application, to tell a user who has not started it. */
  appPath: string;
  /** The folder of the packages that come with the application. */
  resourcesPath: string;
  /** The command that starts the application on a machine without a screen. */
  startCommand: string;
}

let taken: NodeJS.ProcessEnv = {};

/** The environment without the identity that it may bring, for a program started before that is taken. */
export function programEnvironment(): NodeJS.ProcessEnv {
  const { USER_ID, SECRET_KEY, DB_SECRET, ...rest } = process.env;
  return rest;
}

/** Removes the identity, which every program that we start would inherit. */
export function takeIdentity(environment: NodeJS.ProcessEnv): void {
  const { USER_ID, SECRET_KEY, DB_SECRET } = environment;
  taken = { USER_ID, SECRET_KEY, DB_SECRET };
  for (const name in taken) delete environment[name];
}

/** The environment for our own next start, with the identity: it would otherwise come up signed out. */
export function relaunchEnvironment(): NodeJS.ProcessEnv {
  return { ...process.env, ...taken };
}

import {
  REGISTER_CALL,
  REGISTRATION_NONCE_CALL,
  registrationStatement,
} from '../../sdk/services/calls';
import type { CloudServer } from '../net/cloud-server';

// The welcome dialog stays open until we have an answer.
const PROMPTLY = { timeoutMs: 4000 };

/** Binds the user's id to their key at the service, or shows again that it is. Answers its token. */
export async function registerOrAuthenticate(cloudServer: CloudServer): Promise<string> {
  const cloud = await cloudServer.reach();
  const { localDevice } = cloud.connection;
  const nonce = await cloud.call(REGISTRATION_NONCE_CALL, undefined, PROMPTLY);
  const statement = registrationStatement(localDevice, cloud.origin, nonce);
  const signed = localDevice.signObjectWithSecretKey(statement);
  const { token } = await cloud.call(REGISTER_CALL, signed, PROMPTLY);
  return token;
}

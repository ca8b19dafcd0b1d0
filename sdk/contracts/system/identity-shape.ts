/*
 * Types the identity contract for its callers: device pairing, the local session, signing keys,
 * recovery and anchors. The pairing calls resolve to the same PairingState that the state
 * observable carries, so a caller can take the result and then follow the observable. The key
 * calls share KeyPublication as input, and their results tell through committed whether the key
 * really changed.
 */
import type { AnchorDocument } from '../../identity/anchor-document';
import type { AnchorRef } from '../../identity/anchors';
import type { KeyRotationReason, PreviousPublicKey } from '../../identity/credential-record';
import type { PairingState } from '../../pairing/state';

export interface IdentityContract {
  tools: IdentityTools;
  observables: { state: PairingState };
}

export interface IdentityTools {
  startSource(input: { code: string }): Promise<PairingState>;
  startDestination(input?: { deviceName?: string; deviceType?: string }): Promise<PairingState>;
  approve(input: { sessionId: string }): Promise<PairingState>;
  reject(input: { sessionId: string }): Promise<PairingState>;
  cancel(input: { sessionId: string }): Promise<PairingState>;

  getSession(): Promise<{ userId?: string; registered: boolean }>;
  /**
   * The result is unknown, here and for signOut, so callers can rely on completion but not on a
   * value.
   */
  signIn(input: { userId: string; secretKey: string }): Promise<unknown>;
  signOut(): Promise<unknown>;
  registerWithOrvelServices(): Promise<{ token: string }>;

  getKeyInfo(): Promise<KeyInfo>;
  /**
   * The whole input may be left out, which means a plain rotation published through the anchors.
   * recoverKey differs: it needs a userId, as nobody is signed in.
   */
  rotateKey(input?: KeyPublication & { reason?: KeyRotationReason }): Promise<KeyRotationResult>;

  getRecoveryEmail(): Promise<{ email?: string }>;
  bindEmailStart(input: { email: string }): Promise<{ status: 'sent' }>;
  bindEmailVerify(input: { email: string; code: string }): Promise<{ email: string }>;
  unbindEmail(): Promise<{ status: 'unbound' }>;
  startAnchorSession(input?: { userId?: string }): Promise<{ status: 'sent' }>;
  confirmAnchorSession(input: { code: string; userId?: string }): Promise<{ expiresIn: number }>;
  contestRecovery(input: { pendingKey: string }): Promise<{ status: 'contested' }>;
  acceptRecovery(input: { userId: string; pendingKey: string }): Promise<{ status: 'accepted' }>;
  recoverKey(input: KeyPublication & { userId: string }): Promise<KeyRecoveryResult>;

  setAnchors(input: { anchors: AnchorRef[] }): Promise<{ anchors: AnchorRef[] }>;
  passkeyRegisterStart(input: { origin: string }): Promise<{ options: object }>;
  passkeyRegisterFinish(input: { response: object }): Promise<{ status: 'registered' }>;
  passkeyAuthStart(input: { origin: string; userId?: string }): Promise<{ options: object }>;
  passkeyAuthFinish(input: { response: object; userId?: string }): Promise<{ expiresIn: number }>;
}

export interface KeyInfo {
  userId: string;
  publicKey: string;
  publicBoxKey: string;
  previousPublicKeys: PreviousPublicKey[];
  canRotate: boolean;
  /**
   * The error belongs to a single view, so one failing anchor can be reported beside others that
   * answered.
   */
  anchors?: { onRecord: AnchorRef[]; views: { url: string; error?: string }[] };
  /** Absent without a key registry; `keys` is absent while it has no record of the account. */
  registry?: { url: string; error?: string; keys?: { publicKey: string; status: string }[] };
}

/**
 * Both fields matter together: confirm decides whether a call that needs a document placed by hand
 * returns it (false) or waits for the anchors (true).
 */
export interface KeyPublication {
  publish?: 'anchors' | 'manual';
  confirm?: boolean;
}

/**
 * A resolved promise does not prove a rotation. With committed false and a manualDocument, the
 * document still has to be placed and the call repeated with confirm true.
 */
export interface KeyRotationResult {
  oldPublicKey: string;
  newPublicKey: string;
  reason: KeyRotationReason;
  committed: boolean;
  restartRequired: boolean;
  rewrappedSecrets: number;
  anchors: object[];
  manualDocument?: AnchorDocument;
  warnings: string[];
}

/**
 * Has no restartRequired or old key, unlike a rotation: recovery ends in a sign-in on a host that
 * was signed out.
 */
export interface KeyRecoveryResult {
  publicKey: string;
  committed: boolean;
  manualDocument?: AnchorDocument;
  warnings: string[];
}

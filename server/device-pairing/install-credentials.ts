import type { CredentialInstall } from '../../orvel-device/pairing/types';
import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import type { CredentialRecord } from '../../sdk/identity/credential-record';
import type { PairingCredentials } from '../../sdk/pairing/credentials';
import type { CredentialStore } from '../credentials/credential-store';

export interface InstallHost {
  store: CredentialStore;
  /** Boots the runtime on a record that is not stored, and answers the device that it became. */
  boot(record: CredentialRecord): Promise<DeviceInfo>;
  restart(): void;
}

/** Runs on a received identity, and stores it only at the commit. Once the boot has begun, a way out is a restart. */
export async function installCredentials(
  { store, boot, restart }: InstallHost,
  credentials: PairingCredentials,
  signal: AbortSignal,
): Promise<CredentialInstall> {
  const reservation = await store.reserveCredentialInstall();
  let isRuntimeTouched = false;
  let committedRevision: number | undefined;

  async function rollback(): Promise<void> {
    try {
      await store.rollbackCredentialInstall(reservation, committedRevision);
    } finally {
      if (isRuntimeTouched) restart();
    }
  }

  try {
    assertNotCanceled(signal);
    isRuntimeTouched = true;
    const record = await store.prepareCredentialRecord(credentials);
    const initializedDevice = await boot(record);
    assertNotCanceled(signal);
    const commit = async (commitSignal: AbortSignal) => {
      committedRevision = await store.commitCredentialInstall(reservation, record, commitSignal);
    };
    return { initializedDevice, commit, rollback };
  } catch (error) {
    await rollback().catch((failure) => console.error('Could not undo the pairing:', failure));
    throw error;
  }
}

function assertNotCanceled(signal: AbortSignal): void {
  if (signal.aborted) throw new Error('Credential installation was canceled');
}

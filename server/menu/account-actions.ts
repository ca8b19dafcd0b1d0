/*
 * Carries out the account commands: copying the User ID, copying the Secret Key and logging out.
 * The last two ask for confirmation before they touch the credentials. Both copies show a message
 * on success, a separate one when nothing is stored, and a failure box on an error.
 */
import type { CredentialStore } from '../credentials/credential-store';
import { getDesktop } from '../desktop/current';
import { quitApp } from '../lifecycle/exit-path';
import { copySecretToClipboard } from '../lifecycle/secret-clipboard';
import { confirm, showFailure } from './boxes';

export async function copyUserId(credentials: CredentialStore): Promise<void> {
  const { clipboard, dialog } = getDesktop();
  try {
    const userId = await credentials.getUserId();
    // Awaited inside the try, so that a message box that fails is caught below as well.
    if (!userId) return await showNotLoggedIn('No User ID found');
    // Written directly, without the timed clearing that the Secret Key gets, so the id stays on
    // the clipboard.
    await clipboard.write(userId);
    await dialog.message({
      type: 'info',
      title: 'User ID Copied',
      message: 'Your User ID has been copied to the clipboard',
      detail: `User ID: ${userId}`,
    });
  } catch (error) {
    console.error('Error copying User ID:', error);
    await showFailure('Failed to copy User ID', error);
  }
}

export async function copySecretKey(credentials: CredentialStore): Promise<void> {
  // The 30 seconds in this text and in the later message repeat SECRET_CLIPBOARD_CLEAR_MS, which
  // is 30_000, so they must change together.
  const isConfirmed = await confirm('Copy to Clipboard', {
    title: 'Copy Secret Key to Clipboard',
    message: 'Are you sure you want to copy your Secret Key to the clipboard?',
    detail:
      'WARNING: Your Secret Key will be copied to the clipboard for 30 seconds, then automatically cleared. Make sure to paste it into a secure password manager immediately. Never share your Secret Key with anyone.',
  });
  if (!isConfirmed) return;
  try {
    const record = await credentials.getCredentialRecord();
    if (!record) return await showNotLoggedIn('No Secret Key found');
    // The countdown starts with this copy, before the message opens, and goes on while the message
    // is showing.
    await copySecretToClipboard(record.secretKey);
    await getDesktop().dialog.message({
      type: 'info',
      title: 'Secret Key Copied',
      message: 'Your Secret Key has been copied to the clipboard',
      detail:
        'Your Secret Key has been copied to the clipboard. It will be automatically cleared in 30 seconds.\n\nPaste it into your password manager immediately.',
    });
  } catch (error) {
    console.error('Error copying Secret Key:', error);
    await showFailure('Failed to copy Secret Key', error);
  }
}

export async function logout(credentials: CredentialStore): Promise<void> {
  const isConfirmed = await confirm('Logout', {
    title: 'Logout Confirmation',
    message: 'Are you sure you want to logout?',
    detail:
      'This will clear your User ID and Secret Key from this device. Make sure you have them saved securely before proceeding, or you will lose access to your account.',
  });
  if (!isConfirmed) return;
  try {
    // Must finish before the relaunch, or the new process could still find the old credentials. If
    // it fails, quitApp is skipped and the application runs on.
    await credentials.clearUserIdAndSecretKey();
    quitApp({ relaunch: true }); // so that nothing of this user stays in memory
  } catch (error) {
    console.error('Error during logout:', error);
  }
}

async function showNotLoggedIn(message: string): Promise<void> {
  await getDesktop().dialog.message({
    type: 'error',
    title: 'Not Logged In',
    message,
    detail: 'You are not currently logged in. Please log in first.',
  });
}

/*
 * Has the `openssl` program write a new key and certificate to a scratch folder, and answers their
 * paths.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { scratchFolder } from './scratch';

/** A self-signed certificate. The extension is OpenSSL's, such as "subjectAltName=IP:127.0.0.1". */
export function makeCertificate(extension: string): { keyPath: string; certificatePath: string } {
  const folder = scratchFolder();
  const [keyPath, certificatePath] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')];
  // `-nodes` leaves the key unencrypted, so no passphrase is asked for.
  const request = ['req', '-x509', '-newkey', 'ed25519', '-nodes', '-subj', '/CN=test'];
  const files = ['-keyout', keyPath, '-out', certificatePath];
  // Throws if `openssl` fails.
  execFileSync('openssl', [...request, '-addext', extension, ...files], { stdio: 'pipe' });
  return { keyPath, certificatePath };
}

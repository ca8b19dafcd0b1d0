import assert from 'node:assert/strict';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import type { TestContext } from 'node:test';
import { SMTPServer } from 'smtp-server';
import { freePort } from './free-port';

/** A real SMTP server on loopback that asks for a login, and the settings that lead a service to it. */
export async function startMailServer(t: Pick<TestContext, 'after'>) {
  const mailsByRecipient = new Map<string, string>();
  const server = new SMTPServer({
    disabledCommands: ['STARTTLS'],
    allowInsecureAuth: true,
    disableReverseLookup: true,
    closeTimeout: 1,
    onAuth({ username, password }, _session, done) {
      done(password === 'secret' ? null : new Error('Wrong password'), { user: username });
    },
    async onData(stream, { envelope }, done) {
      const mail = await text(stream);
      for (const { address } of envelope.rcptTo) mailsByRecipient.set(address, mail);
      done();
    },
  });
  const port = await freePort();
  await once(server.listen(port, '127.0.0.1'), 'listening');
  t.after(() => server.close());
  return {
    environment: {
      SMTP_URL: `smtp://orvel:secret@127.0.0.1:${port}`,
      SMTP_FROM: 'codes@orvel.example',
    },
    /** From the latest mail to that address. */
    codeFor(address: string): string {
      const code = /code is ([\d ]+)/.exec(mailsByRecipient.get(address) ?? '')?.[1];
      return code ?? assert.fail(`No code was mailed to ${address}`);
    },
  };
}

import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { scratchFolder } from './scratch';

/** The camera of a browser that is started with these flags. It sees what it was last shown. */
export class FakeCamera {
  /** A film of one picture. */
  readonly #file = join(scratchFolder(), 'camera.mjpeg');

  get browserFlags(): string {
    return `--use-fake-device-for-media-stream --use-fake-ui-for-media-stream --use-file-for-fake-video-capture=${this.#file}`;
  }

  /** The QR code on this page, held close. */
  async show(page: Page): Promise<void> {
    await page.screenshot({
      path: this.#file,
      type: 'jpeg',
      clip: { x: 0, y: 0, width: 640, height: 480 }, // a film's sides must be even
      style: 'svg[role=img] { position: fixed; top: 20px; left: 60px; zoom: 2; z-index: 9999 }',
    });
  }
}

/*
 * Takes pictures of the page over the browser's protocol. A whole picture comes first, and its
 * size is read from the header of the encoded image. Only if it is wider than allowed does the
 * browser take a second one, scaled down. A failure or a timeout gives undefined instead of an
 * error.
 */
import { withTimeout } from '../../../sdk/util/timers';
import type { Protocol, Session } from '../browser/devtools-pipe';
import type { Capture, CaptureOptions } from '../types';

// The browser never answers for a window that it isn't drawing.
const CAPTURE_TIMEOUT_MS = 8000;

export function capturePage(
  session: Session,
  options: CaptureOptions,
): Promise<Capture | undefined> {
  return withTimeout(takePicture(session, options), CAPTURE_TIMEOUT_MS, 'No picture').catch(
    () => undefined,
  );
}

// The page's own globals: the script below runs there.
declare const scrollX: number, scrollY: number, devicePixelRatio: number;

async function takePicture(
  session: Session,
  { format = 'png', quality, maxWidth }: CaptureOptions,
): Promise<Capture> {
  const whole = await screenshot(session, { format, quality });
  if (!maxWidth || whole.width <= maxWidth) return whole;

  // A clip is given in the screen's points, which the page's own differ from by its zoom.
  const { zoom = 1 } = (await session.send('Page.getLayoutMetrics')).cssVisualViewport;
  const view = await session.run(() => ({ x: scrollX, y: scrollY, density: devicePixelRatio }));
  // With density 2.5 and zoom 1.25 a point has 2 pixels. A picture 2880 wide then spans 1440
  // points, and a maxWidth of 720 gives scale 0.25: 1440 × 2 × 0.25 = 720 pixels.
  const pixelsPerPoint = view.density / zoom;
  const clip = {
    x: view.x * zoom,
    y: view.y * zoom,
    width: whole.width / pixelsPerPoint,
    height: whole.height / pixelsPerPoint,
    scale: Math.max(1, Math.round(maxWidth)) / whole.width,
  };
  return screenshot(session, { format, quality, clip });
}

async function screenshot(
  session: Session,
  request: Protocol.Page.captureScreenshotParameters,
): Promise<Capture> {
  const data = Buffer.from((await session.send('Page.captureScreenshot', request)).data, 'base64');
  return { data, ...(request.format === 'jpeg' ? sizeOfJpeg(data) : sizeOfPng(data)) };
}

function sizeOfPng(data: Buffer): Omit<Capture, 'data'> {
  // Width and height follow the 8 bytes of signature and the 8 of the first chunk's length and
  // type.
  return { width: data.readUInt32BE(16), height: data.readUInt32BE(20) };
}

function sizeOfJpeg(data: Buffer): Omit<Capture, 'data'> {
  const frameMarkers = [0xffc0, 0xffc1, 0xffc2];
  // Begins after the two-byte start marker. A segment's length counts itself but not its marker,
  // so a length of 16 at segment 2 leads on to 2 + 2 + 16 = 20.
  let segment = 2;
  while (!frameMarkers.includes(data.readUInt16BE(segment))) {
    segment += 2 + data.readUInt16BE(segment + 2);
  }
  return { width: data.readUInt16BE(segment + 7), height: data.readUInt16BE(segment + 5) };
}

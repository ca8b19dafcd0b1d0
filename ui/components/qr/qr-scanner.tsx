import { useEffect, useRef, useState } from 'react';
import { onAbort } from '../../../sdk/util/abort';
import { createFrameReader } from './frame-reader';

/** The camera starts again whenever one of the three functions is replaced: pass stable ones. */
export interface QrScannerProps {
  /** Gets the first accepted code, which ends the scan. */
  onScan(text: string): void;
  /** Gets the reason why the camera did not start. Showing it is left to the caller. */
  onError?(message: string): void;
  /** Scanning goes on past a code that it refuses. */
  accept?(text: string): boolean;
  /** The side of the square preview, in pixels. */
  size?: number;
}

type Status = 'starting' | 'scanning' | 'error';

/** Reads one QR code with the device's camera. */
export function QrScanner({ onScan, onError, accept, size = 280 }: QrScannerProps) {
  const video = useRef<HTMLVideoElement>(null);
  const [status, setStatus] = useState<Status>('starting');

  useEffect(() => {
    const run = new AbortController();
    const { signal } = run;
    setStatus('starting');
    scan(video.current!, { signal, accept, onPlaying: () => setStatus('scanning') }).then(
      (text) => {
        if (signal.aborted) return;
        run.abort();
        onScan(text);
      },
      (error) => {
        if (signal.aborted) return;
        run.abort();
        setStatus('error');
        const wasDenied = error?.name === 'NotAllowedError';
        onError?.(wasDenied ? 'Camera access was denied.' : 'Could not open the camera.');
      },
    );
    return () => run.abort();
  }, [onScan, onError, accept]);

  return (
    <div className="orvel-qr-scanner" style={{ width: size, height: size }}>
      <video ref={video} aria-label="Camera preview" muted playsInline />
      {status === 'starting' && <span role="status">Starting camera…</span>}
      {status === 'scanning' && <span className="orvel-qr-scanner-aim" aria-hidden />}
    </div>
  );
}

export function canScanQr(): boolean {
  return Boolean(navigator.mediaDevices?.getUserMedia) && window.isSecureContext !== false;
}

interface ScanOptions extends Pick<QrScannerProps, 'accept'> {
  /** Ends the scan and releases the camera, also after it has found a code. */
  signal: AbortSignal;
  onPlaying(): void;
}

async function scan(
  video: HTMLVideoElement,
  { signal, accept = () => true, onPlaying }: ScanOptions,
): Promise<string> {
  const readFrame = await createFrameReader();
  signal.throwIfAborted();
  const camera = await navigator.mediaDevices.getUserMedia({
    video: { facingMode: { ideal: 'environment' } },
  });
  const release = () => {
    for (const track of camera.getTracks()) track.stop();
  };
  if (signal.aborted) release();
  signal.throwIfAborted();
  onAbort(signal, release);

  video.srcObject = camera;
  await video.play();
  signal.throwIfAborted();
  onPlaying();

  for (;;) {
    await new Promise(requestAnimationFrame);
    signal.throwIfAborted();
    if (video.readyState < video.HAVE_CURRENT_DATA) continue;
    const text = await readFrame(video)
      .then((texts) => texts.find((each) => accept(each)))
      .catch(() => undefined); // most frames hold no readable code
    if (text !== undefined) return text;
  }
}

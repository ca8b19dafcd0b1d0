/** Answers the texts of the QR codes in the video's current frame. */
export type FrameReader = (video: HTMLVideoElement) => Promise<string[]>;

// The browser's own reader of codes, which not all browsers have.
declare const BarcodeDetector: new (options: {
  formats: string[];
}) => { detect(video: HTMLVideoElement): Promise<{ rawValue: string }[]> };

/** The platform's own detector where it has one, else a decoder that is evaluated only now. */
export async function createFrameReader(): Promise<FrameReader> {
  try {
    const detector = new BarcodeDetector({ formats: ['qr_code'] });
    return async (video) => (await detector.detect(video)).map(({ rawValue }) => rawValue);
  } catch {
    return createPixelReader();
  }
}

async function createPixelReader(): Promise<FrameReader> {
  const { decodeQR } = await import('qr/decode.js');
  const canvas = new OffscreenCanvas(0, 0);
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  return async (video) => {
    const { videoWidth: width, videoHeight: height } = video;
    if (!width || !height) return [];
    if (canvas.width !== width || canvas.height !== height)
      Object.assign(canvas, { width, height });
    context.drawImage(video, 0, 0);
    return [decodeQR(context.getImageData(0, 0, width, height))];
  };
}

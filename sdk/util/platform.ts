/** The globals that only some of our processes have: each use has to say what happens without one. */
export const platform = globalThis as PlatformGlobals;

interface PlatformGlobals {
  Buffer?: HostBufferClass;
  process?: { env?: Record<string, string | undefined> };
  setImmediate?(work: () => void): unknown;

  window?: object;
  desktopAPI?: { settings?: Record<string, string | undefined> };
  document?: PageDocument;
  navigator?: { clipboard?: { writeText?(text: string): Promise<void> } };
  Element?: abstract new () => { outerHTML: string };
}

/**
 * A plain `Uint8Array` ignores the encoding in `toString` and gives its numbers joined by commas,
 * hence a type of its own.
 */
export type HostBytes = Uint8Array & { toString(encoding: 'base64' | 'base64url'): string };

export interface HostBufferClass {
  /**
   * Makes a view on the same memory, not a copy, so later writes show in both.
   */
  from(memory: ArrayBufferLike, byteOffset: number, byteLength: number): HostBytes;
  from(text: string, encoding: 'base64' | 'base64url'): HostBytes;
  concat(pieces: readonly Uint8Array[]): HostBytes;
  isBuffer(value: unknown): boolean;
}

interface PageDocument {
  body: { append(field: unknown): void };
  createElement(tag: 'textarea'): {
    value: string;
    style: { position: string; opacity: string };
    select(): void;
    remove(): void;
  };
  /**
   * Copies what is selected, so the field must be in the document and selected before the call,
   * and can be removed after it.
   */
  execCommand(command: 'copy'): boolean;
}

import { realpath, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { resolvePath } from '../base/host-paths';
import { getDesktop } from './current';

/** Extensions of files that applications only show. The system too goes by them to choose what opens a file. */
const DOCUMENT_EXTENSIONS = new Set(
  `txt md log csv tsv json yaml yml xml html htm pdf epub rtf doc docx xls xlsx ppt pptx odt ods odp
  png jpg jpeg gif webp bmp tif tiff heic svg mp3 m4a wav ogg flac opus mp4 m4v mov mkv webm avi
  ics vcf eml`.split(/\s+/),
);

/** The real path of a folder or document. Anything else the system may run, for code that may start no program. */
export async function resolveDocument(path: string): Promise<string> {
  const refusal = `Packages can open folders and documents of this device only, not ${path}`;
  // Windows logs in to a network share as soon as anybody looks for a file there.
  if (/^[\\/]{2}/.test(path)) throw new Error(refusal);
  const realPath = await realpath(resolvePath(path)).catch(() => undefined);
  if (!realPath) throw new Error(`Could not open ${path}: it does not exist`);
  const extension = extname(realPath).slice(1).toLowerCase();
  // On macOS, applications are folders with an extension.
  const isOpenable = (await stat(realPath)).isDirectory()
    ? !extension || getDesktop().app.platform !== 'darwin'
    : DOCUMENT_EXTENSIONS.has(extension);
  if (!isOpenable) throw new Error(refusal);
  return realPath;
}

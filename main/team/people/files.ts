// Handles the files that members send each other: they are picked on this computer, uploaded, and saved from a conversation. The screens
// never learn where a picked file is, and can upload only what the user has picked. They name it by a token.

import { randomUUID } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { LARGEST, LONGEST, MOST_ATTACHMENTS } from '../../../common/limits'
import { isId } from '../../core/ids'
import { redactBytes } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import { safeName, saveAs } from '../../pipeline'
import { orNoTeam, path, streamBytes, uploadBlob } from '../../session'
import type { ShellWindow } from '../../shell/types'
import type { FileAttachment, PickedFile } from '../records'
import { typeOf } from './file-types'
import { keepPreview } from './previews'

/** In milliseconds. Whenever files are picked, those that were picked longer ago than this are forgotten. */
const PICK_TTL_MS = 30 * 60_000

/** The picked files by their tokens, and when they were picked. */
const pickedFiles = new Map<string, { path: string; at: number }>()

export async function pickFiles(over: ShellWindow | null): Promise<PickedFile[]> {
  const question = { title: 'Share files', button: 'Attach', multiple: true }
  const paths = await shell().dialogs.openFiles(question, over)
  if (!paths.length) return []
  const now = Date.now()
  for (const [token, { at }] of pickedFiles) {
    if (now - at > PICK_TTL_MS) pickedFiles.delete(token)
  }

  const files: PickedFile[] = []
  for (const path of paths.slice(0, MOST_ATTACHMENTS)) {
    const file = await stat(path).catch(() => null)
    if (!file?.isFile()) continue
    const token = randomUUID()
    pickedFiles.set(token, { path, at: now })
    const name = basename(path)
    files.push({ token, name, sizeBytes: file.size, contentType: typeOf(name) })
  }
  return files
}

/** Uploads a picked file. Nobody can see it until it is sent with a message. */
export async function upload(token: string): Promise<Result<FileAttachment>> {
  const pick = pickedFiles.get(token)
  if (!pick) return fail('validation_failed', 'Pick the file again.')
  const name = shortenName(basename(pick.path))
  const read = await readPicked(pick.path, name)
  if (!read.ok) return read

  // Secrets that the application knows are hidden in texts. Pictures and the like stay as they are.
  const bytes = redactBytes(read.data)
  const contentType = typeOf(name)
  const failure = `The upload of ${name} failed`
  const place = { route: '/team/uploads', failure, code: 'upload_failed' }
  const uploaded = await orNoTeam(uploadBlob(name, contentType, bytes, place))
  if (!uploaded.ok) return uploaded

  pickedFiles.delete(token)
  keepPreview(uploaded.data, contentType, bytes)
  return ok({ kind: 'file', fileId: uploaded.data, name, contentType, sizeBytes: bytes.byteLength })
}

async function readPicked(path: string, name: string): Promise<Result<Uint8Array>> {
  const tooLarge = () =>
    fail('payload_too_large', `${name} is larger than ${Math.round(LARGEST.messageFile / 1024 / 1024)} MB.`)
  try {
    // The size is asked first, since a very large file wouldn't fit into memory. The file may still grow while it is read.
    if ((await stat(path)).size > LARGEST.messageFile) return tooLarge()
    const bytes = await readFile(path)
    if (bytes.length > LARGEST.messageFile) return tooLarge()
    return bytes.length ? ok(bytes) : fail('validation_failed', `${name} is empty.`)
  } catch {
    return fail('file_unreadable', `Couldn’t read ${name}. It may have been moved or deleted.`)
  }
}

/** Shortens a name to what the service takes. The ending stays, since it tells the file's type. */
function shortenName(name: string): string {
  const ending = extname(name).slice(0, LONGEST.fileName / 2)
  return name.length > LONGEST.fileName ? name.slice(0, LONGEST.fileName - ending.length) + ending : name
}

export async function saveFile(
  over: ShellWindow,
  conversationId: string,
  file: Pick<FileAttachment, 'fileId' | 'name'>,
): Promise<Result<string | null>> {
  const fileId = file?.fileId
  if (!isId(conversationId) || !isId(fileId)) return fail('validation_failed', 'Unknown file.')
  const name = safeName(file.name, 'file')
  return saveAs(over, { title: `Save ${name}`, name }, () =>
    orNoTeam(streamBytes(path`/team/conversations/${conversationId}/files/${fileId}`)),
  )
}

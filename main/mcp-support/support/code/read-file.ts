// Shows lines of a text file in a checkout, without its secrets.

import type { FileHandle } from 'node:fs/promises'
import { hasPrivateKey } from '../../../../common/private-keys'
import { redactLines } from '../../../core/process'
import {
  type SupportArgs,
  type SupportCall,
  type SupportErrorCode,
  SupportToolError,
  type TextBlock,
} from '../tool'
import { bad, checkAborted, givenArgs } from '../tools/arguments'
import { openPlain } from '../tools/open-plain'
import { cut, TOTAL_CHARS, textBlocks } from '../tools/results'
import { type ConfinedPath, confine } from './confine'
import { real, rootOf } from './root'
import { hideSettings } from './settings-files'

const MAX_FILE_BYTES = 5 * 1024 * 1024
const LINE_CHARS = 2000
/** How many characters the lines may have. The rest is for the line above them that says which lines these are. */
const BODY_CHARS = TOTAL_CHARS - 1000

export async function readCodeFile(args: SupportArgs, call: SupportCall): Promise<TextBlock[]> {
  const { root } = await rootOf(args, call)
  const query = givenArgs<{ path: string; startLine?: number; maxLines?: number }>(args)
  const { path, startLine = 1, maxLines = 400 } = query
  const place = await confine(root, path)
  if (!place.rel) throw bad('path names the checkout itself: use code_list_dir.')
  const { text, bytes } = await readText(place)
  checkAborted(call.signal)
  const { first, last, total, next, body } = sliceLines(text, startLine, maxLines)
  const head = `${place.rel} · ${bytes} bytes · lines ${first}–${last} of ${total}`
  const more = next ? ` · next: startLine=${next}` : ''
  return textBlocks(`${head}${more}\n${body}`, `continue with startLine=${next ?? last + 1}`)
}

/** The whole text of the file, with its secrets hidden. The number of lines stays the same. */
export async function readText(place: ConfinedPath): Promise<{ text: string; bytes: number }> {
  const { abs, rel } = place
  const refuse = (code: SupportErrorCode, what: string) => new SupportToolError(code, `${rel} ${what}`)
  const file = await openPlain(abs).catch(error => {
    throw notOpened(rel, (error as NodeJS.ErrnoException).code)
  })
  try {
    // Since the path was checked, a folder on the way may have been replaced by a link.
    if ((await real(abs)) !== abs) throw refuse('outside_checkout', 'is a symlink.')
    const stats = await file.stat()
    if (stats.isDirectory()) throw bad(`${rel} is a folder: use code_list_dir.`)
    if (!stats.isFile()) throw refuse('blocked_path', 'isn’t a regular file.')
    if (stats.size > MAX_FILE_BYTES) throw refuse('too_large', `is ${stats.size} bytes (the limit is 5 MiB).`)
    const content = await readUpTo(file, stats.size)
    if (content.includes(0)) throw refuse('binary_file', 'is a binary file.')
    const text = decode(content)
    if (text === null) throw refuse('binary_file', 'isn’t UTF-8 text.')
    if (hasPrivateKey(text)) throw refuse('blocked_path', 'holds a private key: it is never shared.')
    // This has to come before the lines get their numbers, because a secret of several lines is only found as a whole.
    return { text: hideSettings(rel, redactLines(text)), bytes: content.length }
  } finally {
    await file.close().catch(() => {})
  }
}

function notOpened(path: string, code?: string): SupportToolError {
  if (code === 'ELOOP' || code === 'EMLINK') {
    return new SupportToolError('outside_checkout', `${path} is a symlink.`)
  }
  if (code === 'EISDIR') return bad(`${path} is a folder: use code_list_dir.`)
  return new SupportToolError(
    'not_found',
    `${path} ${code === 'ENOENT' ? 'isn’t in the checkout' : 'can’t be read'}.`,
  )
}

/** Reads as many bytes as the file had when it was checked. It may be changed meanwhile. */
async function readUpTo(file: FileHandle, size: number): Promise<Buffer> {
  const content = Buffer.alloc(size)
  let length = 0
  while (length < size) {
    const { bytesRead } = await file.read(content, length, size - length, length)
    if (!bytesRead) break
    length += bytesRead
  }
  return content.subarray(0, length)
}

function decode(content: Buffer): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(content)
  } catch {
    return null
  }
}

interface Lines {
  /** The numbers of the first and the last line that are shown. */
  first: number
  last: number
  total: number
  /** The number of the next line. Null when the last one is shown. */
  next: number | null
  body: string
}

export function sliceLines(text: string, startLine: number, maxLines: number): Lines {
  const lines = text.split(/\r?\n/)
  if (lines.length > 1 && !lines.at(-1)) lines.pop()
  const total = lines.length
  const first = Math.min(startLine, total)
  const digits = String(Math.min(total, first + maxLines)).length
  let body = ''
  let last = first - 1
  for (const line of lines.slice(first - 1, first - 1 + maxLines)) {
    const row = `${String(last + 1).padStart(digits)}│ ${shortened(line)}\n`
    if (body && body.length + row.length > BODY_CHARS) break
    body += row
    last++
  }
  return { first, last, total, next: last < total ? last + 1 : null, body }
}

const shortened = (line: string) => cut(line, LINE_CHARS, more => `… [${more} more characters on this line]`)

// Finds private keys in files whose names don't tell. A file that can't be read counts as one, to be safe.

import { hasPrivateKey } from '../../../../common/private-keys'
import { openPlain } from '../tools/open-plain'

/** Files are read in pieces. So many characters of the last piece are kept, in case a key's first line lies across two of them. */
const PRIVATE_KEY_OVERLAP = 96
const PIECE_BYTES = 1024 * 1024
const LIMIT_BYTES = 64 * 1024 * 1024

export async function fileHasPrivateKey(path: string, limitBytes = LIMIT_BYTES): Promise<boolean> {
  const file = await openPlain(path).catch(() => null)
  if (!file) return true
  try {
    const stats = await file.stat()
    if (!stats.isFile() || stats.size > limitBytes) return true
    const piece = Buffer.alloc(Math.min(stats.size, PIECE_BYTES) || 1)
    let endOfLastPiece = ''
    for (;;) {
      const { bytesRead } = await file.read(piece, 0, piece.length, null)
      if (!bytesRead) return false
      const text = endOfLastPiece + piece.toString('latin1', 0, bytesRead)
      if (hasPrivateKey(text)) return true
      endOfLastPiece = text.slice(-PRIVATE_KEY_OVERLAP)
    }
  } catch {
    return true
  } finally {
    await file.close().catch(() => {})
  }
}

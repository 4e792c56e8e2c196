// Finds files whose names aren't written in UTF-8, as those from old archives. Such a name can't be read letter for letter: it has
// "�" in it here, and no file is called like that. Git also lists it with its bytes, and takes it back in this form.

import { type CheckoutHandle, must } from './git'

export const isUnreadable = (path: string): boolean => path.includes('�')

/** Those of the files that `listArgs` has git list, in quotes and with numbers for their bytes: "caf\351.txt" */
export async function quotedNames(
  handle: CheckoutHandle,
  listArgs: readonly string[],
  paths: readonly string[],
): Promise<string[]> {
  const unreadable = new Set(paths.filter(isUnreadable))
  if (!unreadable.size) return []
  const list = await must(handle, ['-c', 'core.quotePath=true', ...listArgs])
  return list.split('\n').filter(name => name.startsWith('"') && unreadable.has(readQuoted(name)))
}

function readQuoted(name: string): string {
  const text = name.slice(1, -1).replace(/\\(\d{3}|.)/g, (_, code: string) => {
    return /^\d/.test(code) ? String.fromCharCode(Number.parseInt(code, 8)) : JSON.parse(`"\\${code}"`)
  })
  return Buffer.from(text, 'latin1').toString()
}

// The desktop shell of this process. The entry sets it once; everything else asks for it here.

import type { Shell } from '../shell/types'

let current: Shell | null = null

export function setShell(shell: Shell): void {
  current = shell
}

export function shell(): Shell {
  if (!current) throw new Error('The desktop shell is not there yet.')
  return current
}

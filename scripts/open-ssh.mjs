// Finds out whether ssh's tools are where the application starts them. Every Windows has them.

import { existsSync } from 'node:fs'

export const hasOpenSsh = () => process.platform === 'win32' || existsSync('/usr/bin/ssh-keygen')

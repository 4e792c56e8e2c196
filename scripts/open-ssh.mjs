// Whether ssh's tools are where the application starts them. Windows brings them along.

import { existsSync } from 'node:fs'

export const hasOpenSsh = () => process.platform === 'win32' || existsSync('/usr/bin/ssh-keygen')

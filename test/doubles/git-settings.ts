// The settings of git in tests: nobody's own ones, and no tidying up of repositories that are gone in a minute.

import { join } from 'node:path'

export const GIT_SETTINGS = join(import.meta.dirname, 'gitconfig')

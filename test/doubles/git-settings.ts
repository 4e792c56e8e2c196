// The file of settings that git gets in tests in place of the user's own. It switches off the tidying up in the
// background: repositories of tests are gone in a minute, and their folder can't be removed while git works there.

import { join } from 'node:path'

export const GIT_SETTINGS = join(import.meta.dirname, 'gitconfig')

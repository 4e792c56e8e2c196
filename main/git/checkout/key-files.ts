// Finds the files with a private key by what stands in them: people call them "deploy_key", "id_work" or "account.json".

import { closeSync, lstatSync, openSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { hasWholeKey } from '../../../common/private-keys'

/** In bytes. Keys are small, and begin with their mark. In a JSON file, some lines stand before it. */
const LOOKED_AT = 16 * 1024

/** Tests have keys of their own, which open nothing. */
const TESTS_FOLDER = /(?:^|\/)(?:tests?|__\w+__|specs?|e2e|fixtures?|test-?data|mocks?|examples?)\//i
/** "login.test.ts", "login_test.go", "test_login.py", "LoginTest.java" */
const TEST_CODE =
  /[._-](?:test|spec)\.(?:[cm]?[jt]sx?|go|py|rb|dart|exs)$|(?:^|\/)test_[^/]*\.py$|Tests?\.(?:java|kt|cs|php|swift)$/

/** Whether the file would give somebody access to whoever reads it. */
export const isKeyFile = (checkout: string, path: string): boolean =>
  !TESTS_FOLDER.test(path) && !TEST_CODE.test(path) && hasWholeKey(beginningOf(join(checkout, path)))

/** The first characters of a text. Empty: there is no such file, or it is a link. */
export function beginningOf(file: string, mostBytes = LOOKED_AT): string {
  try {
    const stats = lstatSync(file)
    if (!stats.isFile()) return ''
    const handle = openSync(file, 'r')
    try {
      const bytes = Buffer.alloc(Math.min(stats.size, mostBytes))
      return bytes.toString('latin1', 0, readSync(handle, bytes))
    } finally {
      closeSync(handle)
    }
  } catch {
    return ''
  }
}

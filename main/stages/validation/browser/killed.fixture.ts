// A program for a test: it is killed in the middle of a validation, as the application may be. The test looks at what that
// leaves behind.

import { loadConfig, setConfig } from '../../../core/config'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import { ValidationBrowser } from './browser'

setShell(fakeShell(process.env.HOME!))
setConfig(loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SHELL_ENV: 'inherit' }))
const { signal } = new AbortController()
const browser = new ValidationBrowser({ base: process.env.BASE!, env: process.env, signal, line: () => {} })
await browser.useAccount({ username: 'ana', password: 'S3cret' })
await browser.open()
await browser.attempt('S-01', [{ action: 'goto', path: '/' }])
process.kill(process.pid, 'SIGKILL')

/*
 * Tests `parseDeepLink` as a table from raw links to their result, and then what `initDeepLinks`
 * and the registered handlers do with links that reach a running application. A fake shell stands
 * in for the platform: tests emit its events, ask its channels and read what its windows were
 * pushed. Configuration and shell are set before `initDeepLinks` is called, and the handlers are
 * registered before any channel is asked.
 */
import { expect, test, vi } from 'vitest'
import { loadConfig, setConfig } from '../../core/config'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { setShell } from '../../core/shell'
import { initDeepLinks, registerDeepLinkHandlers } from './inbox'
import { parseDeepLink } from './parse'

const INVITE = 'plovin-sdlc://invite?workspace=wks_1&email=ines+x@example.com'
const RUN = 'plovin-sdlc://runs/run_1?workspace=wks_1'

// A row expects the parsed link, or the text of the refusal. Escapes are decoded in the query but
// not in the path: `wks%5F1` passes as `wks_1`, while `run%5F1` meets the pattern for run ids as
// it stands and fails.
test.each([
  [
    'PLOVIN-SDLC://INVITE/?x=1&workspace=wks%5F1&email=ines%2Bx%40example.com',
    { workspaceId: 'wks_1', email: 'ines+x@example.com' },
  ],
  [INVITE, { workspaceId: 'wks_1', email: 'ines+x@example.com' }],
  ['plovin-sdlc://runs//run_1/?workspace=wks_1', { runId: 'run_1', workspaceId: 'wks_1' }],
  [undefined, 'not a string'],
  [`${INVITE}&x=${'y'.repeat(2048)}`, 'too long'],
  ['https://example.com/invite', 'another scheme'],
  ['plovin-sdlc://ines@invite?workspace=wks_1', 'unexpected credentials or port'],
  ['plovin-sdlc://invite:80?workspace=wks_1', 'unexpected credentials or port'],
  [`${INVITE}#x`, 'unexpected fragment'],
  ['plovin-sdlc://invite/x?workspace=wks_1', 'unexpected path'],
  [`${INVITE}&email=otto@example.com`, 'workspace and email must appear once'],
  ['plovin-sdlc://invite?workspace=../x&email=ines@example.com', 'invalid workspace id'],
  ['plovin-sdlc://invite?workspace=wks_1&email=ines@example.c', 'invalid email'],
  ['plovin-sdlc://invite?workspace=wks_1&email=ines@otto@example.com', 'invalid email'],
  ['plovin-sdlc://invite?workspace=wks_1&email=ines%3Cb%3E@example.com', 'invalid email'],
  ['plovin-sdlc://runs/run_1/log?workspace=wks_1', 'invalid run path'],
  ['plovin-sdlc://runs/run%5F1?workspace=wks_1', 'invalid run id'],
  ['plovin-sdlc://runs/run_1', 'workspace must appear once'],
  ['plovin-sdlc://settings', 'unknown deep link'],
])('%s is read as %j', (raw, expected) => {
  const parsed = parseDeepLink(raw)
  expect(parsed.ok ? parsed.link : parsed.reason).toEqual(expected)
})

test('the running instance takes links from everywhere, keeps the last and comes forward', async () => {
  setConfig(loadConfig({}))
  const shell = fakeShell('/nowhere')
  setShell(shell)
  registerDeepLinkHandlers()
  // Only the first call rejects, as when a link comes before there is a window. `initDeepLinks`
  // must still give true.
  const show = vi.fn().mockRejectedValueOnce(new Error('No window yet.'))
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  // The link at the start names `wks_0`, so that `wks_1` further down proves that the later link
  // has replaced it.
  vi.spyOn(process, 'argv', 'get').mockReturnValue(['node', 'plovin', INVITE.replace('wks_1', 'wks_0')])
  expect(await initDeepLinks(show)).toBe(true)

  shell.emit('open-url', INVITE)
  expect(await shell.ask('deep-links:take-invite')).toMatchObject({ workspaceId: 'wks_1' })
  // Taking an invitation empties its place, so it can't be opened twice.
  expect(await shell.ask('deep-links:take-invite')).toBeNull()

  // The window is created only now: the run is all that gets pushed to it. A pushed run can still
  // be taken afterwards.
  const window = shell.windows.create()
  shell.emit('second-instance', ['plovin', RUN])
  expect(window.pushed).toEqual([['deep-links:run', { runId: 'run_1', workspaceId: 'wks_1' }]])
  expect(await shell.ask('deep-links:take-run')).toMatchObject({ runId: 'run_1' })
  expect(show).toHaveBeenCalledTimes(3)
  // A second start without a link, or with a refused one, still brings the application forward: 3
  // + 2 = 5 calls.
  shell.emit('second-instance', ['plovin'])
  shell.emit('second-instance', ['plovin', 'plovin-sdlc://settings'])
  expect(show).toHaveBeenCalledTimes(5)
})

test.each([
  ['a second start', {}, false, false],
  [
    'a second start in development that may stand beside the first',
    { PLOVIN_SINGLE_INSTANCE: 'off' },
    false,
    true,
  ],
  ['an installed application is always alone', { PLOVIN_SINGLE_INSTANCE: 'off' }, true, false],
])('%s', async (_, settings, isPackaged, goesOn) => {
  setConfig(loadConfig(settings))
  const shell = fakeShell('/nowhere')
  // The lock is refused in these rows, as if another instance held it. So the result depends on
  // the setting and on `isPackaged` alone.
  setShell({ ...shell, app: { ...shell.app, isPackaged, lockInstance: async () => false } })
  expect(await initDeepLinks(() => {})).toBe(goesOn)
})

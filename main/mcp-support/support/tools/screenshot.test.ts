// Pictures of a real window: which are taken, and which are refused.

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { setShell } from '../../../core/shell'
import { save } from '../../../pipeline/onboarding/state'
import { createProject, getProject } from '../../../session'
import { must, testServices } from '../../../session/for-tests'
import { resolve } from '../../../session/workspace/access'
import { activeWorkspaceId, signedInUser } from '../../../session/workspace/active'
import { createShell } from '../../../shell'
import type { SupportBlock, SupportCall } from '../tool'
import { routeOf, type ScreenFacts, screenshotRefusal } from './screens'
import { encodeJpeg, screenshotTools } from './screenshot'

/**
 * The "?x=1" stands before the "#", so it must not show up in the route.
 */
const at = (route: string) => `https://plovin.invalid/index.html?x=1#${route}`
const clear: ScreenFacts = { modalOpen: false, wizard: false }

// Null means that a picture may be taken. "secretsauce" shows that a prefix counts only up to a
// slash, and the row with both wizard and dialog that the wizard is named first.
test.each<[route: string, facts: Partial<ScreenFacts>, refusal: RegExp | null]>([
  ['/projects', {}, null],
  ['/settings/workspace', {}, null],
  ['/settings/secretsauce', {}, null],
  ['/team', {}, null],
  [
    '/settings/secrets',
    {},
    /^Settings › Secrets shows vault values; ask the person to open another screen first\.$/,
  ],
  ['/Settings//MCP-Server/?tab=1', {}, /local bearer token/],
  ['settings\\models', {}, /API key/],
  ['/settings/%73upport', {}, /this session’s code/],
  ['/integrations/github', {}, /tool tokens/],
  ['/team/messages/c1', {}, /teammates/],
  ['/notifications', {}, /teammates/],
  ['/projects', { wizard: true, modalOpen: true }, /^The Welcome wizard/],
  ['/projects', { modalOpen: true }, /^A dialog is open/],
  ['/pipeline/stage/1', { stageKind: 'premise' }, null],
  ['/pipeline/stage/8/', { stageKind: 'deploy_test' }, /\(deploy_test\)/],
  ['/pipeline/stage/8', { stageKind: null }, /^Couldn’t tell which stage/],
  ['/pipeline/stage/8', {}, /^Couldn’t tell which stage/],
])('%s with %j', (route, facts, refusal) => {
  const said = screenshotRefusal(at(route), { ...clear, ...facts })
  if (refusal) expect(said).toMatch(refusal)
  else expect(said).toBeNull()
})

test('an address without a route is the first screen', () => {
  // An escape that can't be decoded, such as "%zz", stays as it is instead of throwing.
  expect(['https://plovin.invalid/', 'no address#/%zz/', at('')].map(routeOf)).toEqual(['/', '/%zz', '/'])
})

const PAGE = `<!doctype html><style>body { margin: 0; height: 100vh; background: rgb(0, 90, 200) }
@keyframes in { from { background: white } }</style><body></body>`

// One window goes through all the steps, and each builds on what the earlier ones left behind: the
// finished wizard, the selected project, the picture's data. They can't be reordered.
test('the window is photographed, and only while it shows nothing in confidence', async () => {
  const services = await testServices()
  must(await resolve())
  // The end of the shell is the end of its process.
  vi.spyOn(process, 'exit').mockImplementation((() => {}) as never)
  const folder = mkdtempSync(join(tmpdir(), 'picture-'))
  mkdirSync(join(folder, 'site'))
  writeFileSync(join(folder, 'site', 'index.html'), PAGE)
  const real = createShell({
    name: 'plovin-arbenza-test',
    version: '1.2.3',
    packaged: false,
    testMode: true,
    background: true,
    debugPort: null,
    userDataDir: services.userData,
    browser: null,
    openCommand: '',
    launchEnv: {},
    bridgeScript: 'var bridgeScript = () => ({})',
  })
  onTestFinished(async () => {
    // The listener is added before `quit`, so the event can't be missed. The folder goes last,
    // because the window shows its page from there.
    const ended = new Promise<void>(done => void real.app.on('will-quit', done))
    real.app.quit()
    await ended
    rmSync(folder, { recursive: true, force: true })
  })
  const size = { width: 1440, height: 900, minWidth: 1120, minHeight: 720, background: '#0B1220' }
  const window = real.windows.create({ ...size, files: join(folder, 'site'), devServer: null })
  setShell(real)
  // A window of the tests is never seen.
  vi.spyOn(window, 'isVisible').mockReturnValue(true)

  // Gives the blocks, or the message of the refusal as a string, so that both can be checked in
  // the same way.
  const take = async (): Promise<SupportBlock[] | string> => {
    try {
      return await screenshotTools()[0]!.run({}, { signal: new AbortController().signal } as SupportCall)
    } catch (error) {
      return (error as Error).message
    }
  }
  const page = (script: string) => window.evaluate(`(() => { ${script} })()`, 10_000)
  // Waits until the window reports the new address. The route has to be given in the spelling of
  // `routeOf`, in lower case and without a slash at the end, or the wait fails.
  const go = async (route: string) => {
    await page(`location.hash = ${JSON.stringify(route)}`)
    await vi.waitFor(() => expect(routeOf(window.url)).toBe(route))
  }

  await go('/projects')
  expect(await take()).toMatch(/^The Welcome wizard is on screen/)
  // Marks the onboarding as finished for this user, after which the wizard no longer stands in the
  // way.
  save(signedInUser()!, { finishedAt: new Date().toISOString() })
  // The page fades from white to its blue within 0.6 seconds, so a picture taken right at the
  // start would be white.
  await page(`document.body.style.animation = 'in 0.6s'`)
  const [text, picture] = (await take()) as SupportBlock[]
  expect(text).toMatchObject({
    text: expect.stringMatching(/^Screen \/projects · 1280×\d+ JPEG, quality 70, [\d.]+ KB\.$/),
  })
  const { data } = picture as { data: string }
  const { dominant } = await sharp(Buffer.from(data, 'base64')).stats()
  // The finished blue has 200 against a red of 0. White has the same value for both and would
  // fail.
  expect(dominant.b).toBeGreaterThan(dominant.r + 100)

  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const project = must(await createProject({ name: 'Shop', premise: 'Sell things', source }))
  const stages = must(await getProject(project.id)).stages
  // Writes the selected project into the page's storage. The route has only a stage's number; its
  // kind can be told only with the project.
  const select = (id: string) =>
    page(
      `localStorage.setItem('plovin:selected-project:${activeWorkspaceId()}', '{"id":"${id}","name":"Shop"}')`,
    )
  // No project is selected yet, so even a harmless stage is refused.
  await go('/pipeline/stage/1')
  expect(await take()).toMatch(/^Couldn’t tell which stage/)
  await select(project.id)
  expect(await take()).toHaveLength(2)
  // The number is looked up by kind, so the test doesn't depend on the order of the stages.
  await go(`/pipeline/stage/${stages.find(({ kind }) => kind === 'validation')?.number}`)
  expect(await take()).toMatch(/\(validation\)/)

  // What opens between the first look and the picture.
  await go('/projects')
  const capture = vi.spyOn(window, 'capture')
  // Changes the page in the middle of the next capture, and only that one, then returns the
  // earlier picture. The first look has passed by then, so a refusal has to come from a second
  // look after the capture.
  const during = (script: string) =>
    capture.mockImplementationOnce(async () => {
      await page(script)
      return Buffer.from(data, 'base64')
    })
  during(`document.body.innerHTML = '<div role="alertdialog">'`)
  expect(await take()).toMatch(/^A dialog is open/)
  // Removes the dialog, which would otherwise be the reason for the next refusal.
  await page(`document.body.innerHTML = ''`)
  during(`location.hash = '/settings/secrets'`)
  // Either message will do: that the route is no longer the same, or that the new one is
  // confidential.
  expect(await take()).toMatch(/^(The screen changed|Settings › Secrets)/)
})

test('a picture becomes as small as it must', async () => {
  // Noise hardly compresses, so the size of the picture decides the outcome.
  const noise = (width: number, height: number) =>
    sharp({
      create: {
        width,
        height,
        channels: 3,
        background: 'white',
        noise: { type: 'gaussian', mean: 128, sigma: 60 },
      },
    })
      .png()
      .toBuffer()
  // The small picture keeps its size and the quality of 70. The other has twelve times as many
  // pixels (3,072,000 against 256,000), and the result is null instead of a picture that is too
  // large.
  expect(await encodeJpeg(await noise(640, 400))).toMatchObject({ width: 640, height: 400, quality: 70 })
  expect(await encodeJpeg(await noise(1280, 2400))).toBeNull()
})

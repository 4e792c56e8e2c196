import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { getRequestListener } from '@hono/node-server'
import { expect, onTestFinished, test } from 'vitest'
import { answerTools } from '../../../test/doubles/hosted-mcp/tools'
import { installPenDev } from '../../../test/doubles/pen-dev'
import { loadConfig, setConfig } from '../../core/config'
import { testTools } from '../for-tests'
import { figma, type McpApp, penDev } from './apps'
import { appConnector, appStatus } from './connector'
import { serverPath } from './find'
import { launchCommand, launchEnv } from './launch'

/**
 * Points the settings at a new, empty folder for applications, so nothing counts as installed
 * until `installPenDev` puts it there. Has to run before anything that reads the configuration.
 */
function testApps(settings: Record<string, string> = {}) {
  const { folder, home } = testTools()
  const appsDir = join(folder, 'apps')
  mkdirSync(appsDir)
  setConfig(loadConfig({ PLOVIN_APPS_DIR: appsDir, ...settings }))
  return { appsDir, home }
}

test('opens Pen.dev and asks it what it shows', async () => {
  const { appsDir, home } = testApps()
  const connector = appConnector(penDev)
  // A function, so that every use runs the whole check again and sees the state of that moment.
  const message = async () => (await connector.test()).message
  expect(await message()).toMatch(/^Pen\.dev isn’t installed on /)
  expect((await connector.openApp!()).message).toMatch(/^Pen\.dev isn’t installed on /)

  const app = installPenDev(appsDir)
  expect(await message()).toBe('Pen.dev isn’t open.')
  expect(await connector.openApp!()).toEqual({ ok: true, message: 'Opening Pen.dev…' })
  onTestFinished(() => app.close())
  // `openApp` answers without waiting for the application, so the first checks may still find it
  // closed. Polling goes on until the server has answered.
  await expect.poll(message).toBe('Pen.dev · pen 1.1.0 · 5 tools')

  mkdirSync(join(home, '.pencil'))
  writeFileSync(join(home, '.pencil/session-desktop.json'), '{"email":"ana@example.com"}')
  // The document lies in the home folder, so the status has to show it with "~" in place of that
  // folder.
  app.set({ document: join(home, 'shop/design.pen') })
  const status = await appStatus(penDev)
  expect(status).toMatchObject({
    authorized: true,
    error: null,
    app: { running: true, account: 'ana@example.com', document: '~/shop/design.pen' },
  })
  // `toEqual` also proves which rows are missing: no `url`, as the server is a program, and no
  // `app`, as this installation has no known version.
  expect(connector.configFor(status)).toEqual({
    transport: 'stdio · local app',
    server: 'pen 1.1.0',
    tools: '5',
  })

  app.set({ trouble: 'unreachable' })
  expect(await message()).toBe('Couldn’t reach Pen.dev. Make sure it’s open and signed in.')
  // The reason that the server program gives for ending reaches the user, instead of the general
  // sentence that it failed to start.
  app.set({ trouble: 'ends' })
  expect(await message()).toBe('This version of macOS is too old.')
  // The application is still open here, but its server's program is gone, so the check stops
  // before it tries to start one.
  rmSync(app.servers, { recursive: true })
  expect(await message()).toBe('This version of Pen.dev doesn’t include an MCP server. Update Pen.dev.')
})

test('an application whose server has to be switched on says how', async () => {
  // Only POST is answered. With 405 for the other methods, the server tells an MCP client that it
  // offers no separate stream of events.
  const server = createServer(
    getRequestListener(async request =>
      request.method === 'POST'
        ? answerTools(request, await request.json(), { tools: { get_metadata: () => null }, pageSize: 10 })
        : new Response(null, { status: 405 }),
    ),
  )
  // Port 0 lets the system choose a free port. The port is only known once the server listens, so
  // the address can't be built earlier.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
  const { appsDir } = testApps({ PLOVIN_FIGMA_MCP_URL: url })
  // There is no Figma for every system; Pen.dev stands in for the application itself.
  const app = installPenDev(appsDir)
  // Spreading `figma` runs its `server` getter once and keeps the result. This must come after
  // `testApps`, or the copy would hold the address from the earlier configuration.
  const local: McpApp = { ...figma, app: penDev.app }
  const connector = appConnector(local)
  await connector.openApp!()
  onTestFinished(() => app.close())
  await expect.poll(async () => (await connector.test()).ok).toBe(true)
  expect(connector.configFor(await connector.status())).toMatchObject({
    url,
    server: 'Vendor MCP 2.0.0',
    tools: '1',
  })
  server.close()
  // `close` only stops new connections. This ends the open ones too, so that nothing is left to
  // answer. The application itself still runs, which is why the message says that its server is
  // off and not that it isn't open.
  server.closeAllConnections()
  expect((await connector.test()).message).toMatch(/^Figma’s MCP server is off\. In a Design file, /)
})

test('takes the server for this processor, else the one that is there', async () => {
  const { appsDir } = testApps()
  const { servers } = installPenDev(appsDir)
  const add = (name: string) => writeFileSync(join(servers, name), '')
  rmSync(servers, { recursive: true })
  mkdirSync(servers)
  // Passes the processor in and cuts the folder off the result, so the outcome doesn't depend on
  // the computer that runs the test. The prefix leaves out the system's name for the same reason.
  const find = async (arch: string) => {
    const found = await serverPath(
      { dir: 'app.asar.unpacked/out', prefix: 'mcp-server-' },
      join(appsDir, 'Pen/pen'),
      arch,
    )
    return found?.replace(`${servers}/`, '')
  }
  expect(await find('x64')).toBeUndefined()
  add('mcp-server-darwin-x64')
  // With only the x64 program there, arm64 gets that one. As soon as its own program exists, arm64
  // gets its own, although the other is still in the folder.
  expect(await find('arm64')).toBe('mcp-server-darwin-x64')
  add('mcp-server-darwin-arm64')
  expect(await find('arm64')).toBe('mcp-server-darwin-arm64')
})

test('applications are opened as their system does it', () => {
  const app = { bundleId: 'dev.pencil.desktop', files: ['/a.pen'] }
  // Puts program, arguments and working folder into one list. The folder comes last, so a closing
  // `undefined` means that none is set.
  const command = (path: string | null, family: 'mac' | 'windows' | 'linux', background = false) => {
    const { file, args, cwd } = launchCommand({ ...app, path, background }, family, '/usr/bin/open') ?? {}
    return file && [file, ...(args ?? []), cwd]
  }
  expect(command(null, 'mac', true)).toEqual([
    '/usr/bin/open',
    '-g',
    '-b',
    'dev.pencil.desktop',
    '/a.pen',
    undefined,
  ])
  // A bundle id means nothing outside macOS, so without a path there is no command.
  expect(command(null, 'linux')).toBeUndefined()
  // A `.desktop` file is a description and not a program, so `gio` has to launch it. A program is
  // started directly, with its own folder as the working folder.
  expect(command('/x/pen.desktop', 'linux')).toEqual(['gio', 'launch', '/x/pen.desktop', '/a.pen', undefined])
  expect(command('/opt/Pen/pen', 'linux')).toEqual(['/opt/Pen/pen', '/a.pen', '/opt/Pen'])
  expect(command('C:\\Pen\\Pen.exe', 'windows')).toEqual(['C:\\Pen\\Pen.exe', '/a.pen', 'C:\\Pen'])
  const env = {
    HOME: '/home/ana',
    LANG: '',
    PATH: '/mine',
    PLOVIN_API_TOKEN: 'x',
    node_options: '-r x',
    NODEJS: '1',
  }
  // On macOS, of these variables only `HOME` is taken over, and `PATH` is a fixed list in place of
  // the user's.
  expect(launchEnv('mac', env)).toEqual({ HOME: '/home/ana', PATH: '/usr/bin:/bin:/usr/sbin:/sbin' })
  // Linux keeps the user's variables, even an empty one, but drops those that begin with `PLOVIN_`
  // or `NODE_`, in small letters too. `NODEJS` stays, because it lacks the underscore.
  expect(launchEnv('linux', env)).toEqual({ HOME: '/home/ana', LANG: '', PATH: '/mine', NODEJS: '1' })
})

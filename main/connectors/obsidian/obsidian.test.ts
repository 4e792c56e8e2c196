/*
 * Takes the connector through its life against doubles of the desktop app and of the plugin:
 * opening the app, saving a key, checking the connection, exporting documents and forgetting the
 * key. Settings outlive the single call, so the order of steps within a test matters: what
 * `configure` saves is what `message`, `reachVault` and `exportDocuments` then work with. The
 * tables at the end check without any server how export settings and folder names are cleaned.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { installDesktopApp } from '../../../test/doubles/desktop-app'
import { startObsidian } from '../../../test/doubles/obsidian'
import { loadConfig, setConfig } from '../../core/config'
import { testTools } from '../../integrations/for-tests'
import { obsidianConnector } from './connector'
import { exportFrom, projectFolder, readSettings } from './settings'
import { exportDocuments, reachVault } from './vault'

/**
 * The configuration has to point at the temporary apps folder before the app is installed and
 * looked for. With `open: false` the app is installed but not running, so a test can see the state
 * before `start`.
 */
async function setUp({ open = true, plain = false } = {}) {
  const { folder } = testTools()
  const appsDir = join(folder, 'apps')
  setConfig(loadConfig({ PLOVIN_APPS_DIR: appsDir }))
  const app = installDesktopApp(appsDir, 'Obsidian/obsidian')
  const obsidian = await startObsidian({ plain })
  onTestFinished(() => obsidian.close())
  const connector = obsidianConnector(obsidian.addresses)
  // Polls until the status reports the app as running, so that later expectations don't depend on
  // how soon the new process is noticed.
  const start = async () => {
    await connector.openApp!()
    onTestFinished(() => app.close())
    await expect.poll(async () => (await connector.status()).app?.running).toBe(true)
  }
  if (open) await start()
  const configure = (input: unknown, signal = new AbortController().signal) =>
    connector.configure!(input, signal)
  const message = async () => (await connector.test()).message
  return { obsidian, connector, configure, message, start }
}

const refusal = (message: string | RegExp) => ({
  ok: false,
  error: { message: expect.stringMatching(message) },
})

test('a key is saved with the authority that vouches for it, and opens the vault', async () => {
  const { obsidian, connector, configure, message, start } = await setUp({ open: false })
  expect(await message()).toBe('Obsidian isn’t open.')
  await start()
  expect(await message()).toBe('Paste the plugin’s API key first.')
  // The pattern's last part, `[^.]$`, demands a message without a full stop at its end.
  expect(await reachVault(obsidian.addresses)).toMatchObject(refusal(/^no API key is saved on .*[^.]$/))

  expect(await configure({ key: 'too-short-a-key' })).toMatchObject(refusal(/^That doesn’t look like/))
  // This key is long enough to be sent, so the refusal comes from the plugin's answer: it isn't
  // `authenticated`, and `pinKey` throws `KEY_REJECTED`.
  expect(await configure({ key: 'x'.repeat(512) })).toMatchObject(refusal(/^Obsidian rejected the key\./))
  // A refused key leaves nothing behind, neither after the check of its form nor after the
  // plugin's answer.
  expect(await readSettings()).toBeNull()
  // The space and the line break that copying may add are dropped: `reachVault` gives the bare key
  // below.
  const saved = await configure({ key: ` ${obsidian.key}\n` })
  expect(saved).toMatchObject({
    ok: true,
    data: { authorized: true, obsidian: { entries: 2, keyError: null } },
  })

  const passed = await connector.test()
  expect(passed).toMatchObject({
    ok: true,
    message: 'Obsidian · Local REST API with MCP 4.0.2 · 9 tools · 2 items at the root',
  })
  expect(connector.configFor(passed.status)).toMatchObject({
    server: 'Local REST API with MCP 4.0.2',
    tools: '9',
    vaultAccess: 'Read-only',
  })
  expect(await reachVault(obsidian.addresses)).toMatchObject({
    data: {
      mcpUrl: `${obsidian.addresses.secure}/mcp/`,
      key: obsidian.key,
      trust: { ca: expect.any(String) },
    },
  })
  await connector.forget!()
  expect(await readSettings()).toBeNull()
})

test('the key is sent to no plugin with another certificate, until it is saved again', async () => {
  const { obsidian, configure, message } = await setUp()
  await configure({ key: obsidian.key })
  obsidian.renewAuthority()
  // `configure` has itself sent the key, so the record is emptied to hold only what follows the
  // change of certificate.
  obsidian.calls.length = 0
  expect(await message()).toMatch(/^The plugin answering now has another certificate than the one/)
  expect(await exportDocuments('Tea', [{ file: 'a.md', content: '' }])).toBeNull()
  // `findPlugin` asks again without verification once the saved authority fails, so the plugin is
  // still called, but no request carries the key.
  expect(obsidian.calls.filter(call => call.endsWith(' key'))).toEqual([])
  // Saving starts from no known authority: `pinKey` passes null to `findPlugin`, then reads the
  // new certificate and ties the key to it.
  expect(await configure({ key: obsidian.key })).toMatchObject({ ok: true, data: { authorized: true } })

  // The major version is read as 3, which is below `MCP_SINCE` (4).
  obsidian.version = '3.2.0'
  expect(await message()).toMatch(/^Local REST API with MCP 3\.2\.0 doesn’t serve MCP yet\./)
  // Only the plugin's server stops. The app still runs, so the message is about the plugin and not
  // “Obsidian isn’t open.”
  await obsidian.close()
  expect(await message()).toMatch(/^Local REST API with MCP isn’t answering\./)
})

test('documents are copied into the vault when the user wants it', async () => {
  const { obsidian, configure } = await setUp({ plain: true })
  const documents = ['SPEC.md', 'PRODUCT.md'].map(file => ({ file, content: `# ${file}` }))
  const copy = () => exportDocuments('Tea: a shop/café', documents)
  await configure({ key: obsidian.key })
  // A saved key alone doesn't turn the export on: null means that no copy was wanted, unlike the
  // `error` of a failed one.
  expect(await copy()).toBeNull()
  // Saves the export settings without a key, and the key from before stays in use.
  await configure({ export: { enabled: true, folder: ' Work \\ Plovin/ ' } })
  // The backslash becomes a slash and each part is trimmed, which gives `Work/Plovin`. In the
  // project's name the colon and the slash separate words instead of making another folder.
  const folder = 'Work/Plovin/Tea a shop café'
  expect(await copy()).toEqual({ written: [`${folder}/SPEC.md`, `${folder}/PRODUCT.md`], error: null })
  expect(obsidian.notes[`${folder}/SPEC.md`]).toBe('# SPEC.md')

  obsidian.readOnly = true
  // Neither document can be written, yet the error names just the first.
  const error = `Couldn’t write ${folder}/SPEC.md: EROFS: read-only file system`
  expect(await copy()).toEqual({ written: [], error })
  await obsidian.close()
  expect(await copy()).toEqual({
    written: [],
    error: 'Obsidian isn’t open with the vault that runs the plugin',
  })
})

// An object is the cleaned setting; a string is the message of the error thrown. A blank folder
// falls back to `Plovin`, while `/` is refused when the export is on.
test.each([
  [
    { enabled: true, folder: 'a\\b/' },
    { enabled: true, folder: 'a/b' },
  ],
  [
    { enabled: false, folder: ' ' },
    { enabled: false, folder: 'Plovin' },
  ],
  [{ enabled: true, folder: '/' }, 'Enter the vault folder the documents go to.'],
  [{ enabled: true, folder: 'a/../b' }, 'Use a folder inside the vault: no “..” and no hidden folders.'],
  [{ enabled: true, folder: 'x'.repeat(201) }, 'Use a shorter folder path.'],
  [{ enabled: true, folder: 'a#b' }, 'Folder names can’t contain * " < > : | ? # ^ [ or ].'],
  ['yes', 'Choose whether to export the documents.'],
])('the export settings %j become %j', (input, expected) => {
  // Turns a thrown error into its message, so that one table covers both outcomes.
  const taken = () => {
    try {
      return exportFrom(input)
    } catch (error) {
      return (error as Error).message
    }
  }
  expect(taken()).toEqual(expected)
})

// Characters unfit for a folder go and the spaces left over merge; a name with nothing left
// becomes `Project`.
test.each([
  ['..\u0000 Tea / [shop]', 'Tea shop'],
  ['???', 'Project'],
])('the project “%s” gets the folder “%s”', (name, folder) => expect(projectFolder(name)).toBe(folder))

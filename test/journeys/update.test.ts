/*
 * Lays out an installation of 0.1.0, publishes signed releases for it, and has its window install
 * them one after another. 0.2.0 stays; 0.3.0 ends before it shows anything, and 0.4.0 opens a
 * window without a first screen, so both must give way to 0.2.0 again. Each step works in the
 * window that `successor()` answers after the step before, so their order can't be changed. All
 * versions come from the same build and differ in their number and in the files that `publish`
 * overwrites.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { layOut, zipInstallation } from '../../scripts/package/layout.mjs'
import { npmFolder } from '../../scripts/package/node.mjs'
import { addRelease, signingKey } from '../../scripts/package/release.mjs'
import { ensureBuild } from '../../scripts/prepare.mjs'
import { canPackAndUnpack } from '../../scripts/zip.mjs'
import { openWorld, processesOf, signIn, startApplication, type World } from './application'
import { endlessAgent } from './endless-agent'

/** A main process that changes the user's data, and ends before it shows anything. */
const BROKEN_MAIN = `
import { copyFileSync, writeFileSync } from 'node:fs'
const file = process.env.PLOVIN_USER_DATA_DIR + '/services/data.db'
copyFileSync(file, file + '.before-update')
writeFileSync(file, 'new tables')
process.exit(1)
`

/** A window that asks the main process for something, and then can't show its first screen. */
const EMPTY_PAGE = `<!doctype html><script type="module" src="./empty.js"></script>`
/**
 * The report follows only once `getAppInfo` has answered. So here the main process is up and the
 * window fails, while `BROKEN_MAIN` never gets as far as a window.
 */
const EMPTY_SCRIPT = 'window.plovin.getAppInfo().then(() => window.plovin.updates.tellScreen(false))'

/** Releases a version of this checkout, in which the given files have another text. */
function publish({ folder }: World, version: string, changes: Record<string, string> = {}): void {
  // The test names the same key file when it gives the installation its public key. With another
  // path, the releases would be signed by a key that the installation doesn't know.
  const key = signingKey(join(folder, 'signing', 'key.pem'))
  const work = join(folder, `release-${version}`)
  const base = layOut(work, { version, build: ensureBuild(), settings: {} })
  // The files are overwritten before the folder is zipped and signed, so even a broken release is
  // a properly signed one. Paths are relative to the version's own folder, as in `main/index.js`.
  for (const [file, text] of Object.entries(changes)) writeFileSync(join(base, version, file), text)

  const releases = join(folder, 'services', 'releases', 'plovin-arbenza-client', 'primary')
  mkdirSync(releases, { recursive: true })
  const fileName = `plovin-arbenza-${version}.zip`
  // The archive is written under a name with a leading dot, and `addRelease` is given both names,
  // so a half-written file never bears the release's name.
  const unfinished = join(releases, `.${fileName}`)
  expect(zipInstallation(work, unfinished, '-0')).toBe(true)
  expect(addRelease(releases, { version, fileName, unfinished, key })).toBeNull()
}

/**
 * The version that the window itself reports. `installedVersion` in the test reads the `current`
 * file instead, and the two can differ for a moment during an update.
 */
const readVersion = (page: Page) =>
  page.evaluate(() => window.plovin!.getAppInfo().then(info => info.version))

/** Has the window install the version, as a user does. */
async function update(page: Page, version: string) {
  // The check comes first, because the menu item bears the version's number and can't be there
  // before the release is known.
  await page.evaluate(() => window.plovin!.updates.check())
  await page.getByRole('button', { name: /^Account/ }).click()
  await page.getByRole('menuitem', { name: `Install ${version}` }).click()

  const dialog = page.getByRole('dialog')
  await dialog.getByText(`${version} is available`).waitFor()
  // Returns right after the click. What follows, a question about a working agent or a restart, is
  // left to the caller.
  await dialog.getByRole('button', { name: 'Install and restart' }).click()
}

/** Installations are for Linux, and updates are packed and unpacked here. */
const canInstallHere = process.platform === 'linux' && canPackAndUnpack() && npmFolder() !== null

test.runIf(canInstallHere)(
  'an installation becomes the next version, and comes back from one that doesn’t start',
  async () => {
    const world = await openWorld()
    const { publicKey } = signingKey(join(world.folder, 'signing', 'key.pem'))
    const settings = { PLOVIN_UPDATE_SOURCE: 'manifest-v1', PLOVIN_UPDATE_PUBLIC_KEY: publicKey }

    const root = layOut(join(world.folder, 'opt'), { version: '0.1.0', build: ensureBuild(), settings })
    // An installation has the database's library for its own kind of Linux alone.
    expect(readdirSync(join(root, '0.1.0/node_modules/@libsql'))).toHaveLength(1)
    const installedVersion = () => readFileSync(join(root, 'current'), 'utf8').trim()

    const database = join(world.folder, 'data', 'services', 'data.db')
    mkdirSync(join(world.folder, 'data', 'services'), { recursive: true })
    // The text needn't be a real database, since only its survival is looked at: 0.3.0 replaces it
    // with `new tables`, and the way back must restore `my projects`. The file has to exist, or
    // `BROKEN_MAIN` would fail at its copy.
    writeFileSync(database, 'my projects')

    publish(world, '0.2.0')
    const agent = endlessAgent(world)
    const program = join(root, 'plovin-arbenza')
    const application = await startApplication({ world, program, env: agent.env })
    const { page } = application
    await signIn(page, 'ines@halden.example', 'Halden Works')
    expect(await readVersion(page)).toBe('0.1.0')

    await agent.begin(page)
    await agent.answer(page, () => update(page, '0.2.0'), 'Keep working')

    const install = page.getByRole('button', { name: 'Install and restart' })
    await install.and(page.locator(':enabled')).waitFor()
    // Keeping the agent at work has changed nothing: it still runs, and 0.1.0 is still the
    // installed version. The same button then starts a second try.
    expect([agent.isAtWork(), installedVersion()]).toEqual([true, '0.1.0'])
    await agent.answer(page, () => install.click(), 'Quit anyway')

    const updated = await application.successor()
    await updated.getByRole('heading', { name: 'Shop' }).waitFor()
    expect(agent.isAtWork()).toBe(false)
    expect(await readVersion(updated)).toBe('0.2.0')
    // Polled, as the new window may show before `current` names its version.
    await expect.poll(installedVersion).toBe('0.2.0')

    publish(world, '0.3.0', { 'main/index.js': BROKEN_MAIN })
    await update(updated, '0.3.0')
    await updated.waitForEvent('close')
    const restored = await application.successor()
    await restored.getByText('0.3.0 didn’t start on this computer, so 0.2.0 is back.').waitFor()
    // The window, the `current` file and the user's data must all be back, since each could be
    // restored without the others.
    expect([await readVersion(restored), installedVersion(), readFileSync(database, 'utf8')]).toEqual([
      '0.2.0',
      '0.2.0',
      'my projects',
    ])

    // Looked at once, without a poll: the file must be gone by the time the message is shown.
    expect(existsSync(join(world.folder, 'data', 'update.json'))).toBe(false)

    publish(world, '0.4.0', { 'renderer/index.html': EMPTY_PAGE, 'renderer/empty.js': EMPTY_SCRIPT })
    // `update` begins at the account button outside this dialog, so the dialog is closed first.
    await restored.getByRole('dialog').getByRole('button', { name: 'Later' }).click()
    await update(restored, '0.4.0')
    await restored.waitForEvent('close')
    // Until 0.4.0 is removed, its own window may still be there.
    await expect.poll(() => existsSync(join(root, '0.4.0')), { timeout: 60_000 }).toBe(false)

    const restoredAgain = await application.successor()
    await restoredAgain.getByText('0.4.0 didn’t start on this computer, so 0.2.0 is back.').waitFor()
    // Only names that begin with a digit are versions; `current` and the program lie in the same
    // folder. Both failed versions are gone, while 0.1.0 is still there beside 0.2.0.
    expect([installedVersion(), readdirSync(root).filter(name => /^\d/.test(name))]).toEqual([
      '0.2.0',
      ['0.1.0', '0.2.0'],
    ])

    // Closing the last window must end everything that was started from this world's folder,
    // through all the restarts.
    await restoredAgain.close()
    await expect.poll(() => processesOf(world.folder)).toEqual([])
  },
)

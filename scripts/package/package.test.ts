/*
 * Checks the steps of making a package by their results on disk, in the output of started
 * programs, or in what they answer. The tests share no state, and those that need files make a
 * temporary folder of their own. Within a test the order of steps counts, since a release, an
 * address file or an npmrc written by one step decides what the next one gets. Two of the tests
 * start on Linux alone.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { settingsText } from './layout.mjs'
import { bringNode, npmFolder, rareLibraries } from './node.mjs'
import { addRelease, signingKey } from './release.mjs'
import { remarksOn, sharedSettings, whyUseless } from './settings.mjs'

/**
 * To be called while a test runs, because the removal is registered with that test. It happens
 * after a failure too.
 */
function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'package-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

test('an installation gets each setting as it was set', () => {
  // Each value would break without the right quotes: A at its "#", B by turning its second line
  // into a setting C. D holds the first choice of quote, so it gets backticks, and E must arrive
  // as an empty string.
  const settings = { A: 'https://docs.example/#start', B: 'it’s "so"\nC=more', D: "it's", E: '' }
  const file = join(temporaryFolder(), 'settings.env')
  writeFileSync(file, settingsText(settings))
  const args = [`--env-file=${file}`, '-p', 'JSON.stringify(process.env)']
  // The empty environment leaves the file as the source of settings, so the comparison also fails
  // on a setting too many.
  const environment = execFileSync(process.execPath, args, { env: {}, encoding: 'utf8' })
  expect(JSON.parse(environment)).toEqual(settings)
})

test('no release takes the place of a newer one, or of the same with other contents', () => {
  const folder = temporaryFolder()
  const key = signingKey(join(folder, 'key.pem'))
  // Writes the unfinished file anew each time, because addRelease either renames it or deletes it.
  const add = (version: string, contents: string, build?: string) => {
    const unfinished = join(folder, '.part')
    writeFileSync(unfinished, contents)
    return addRelease(folder, { version, fileName: `${version}.zip`, unfinished, key, build })
  }

  expect(add('0.9.0', 'first')).toBeNull()
  expect(add('0.10.0', 'second')).toBeNull()
  // Parts are compared as numbers: 9 is less than 10, though as text "0.9.0" would come after
  // "0.10.0".
  expect(add('0.9.0', 'first, once more')).toBe('0.10.0 is released already, and 0.9.0 is older.')
  expect(add('0.10.0', 'changed')).toMatch(/^0\.10\.0 is there already/)

  // A package may be made again from the same build, as when its settings were forgotten at first.
  expect(add('0.11.0', 'without', 'build 1')).toBeNull()
  // Other contents under the same version pass here because both calls name "build 1". Without a
  // build, as for 0.10.0 above, they are refused.
  expect(add('0.11.0', 'with settings', 'build 1')).toBeNull()
  expect(add('0.11.0', 'changed', 'build 2')).toMatch(/^0\.11\.0 is there already/)
  expect(readFileSync(join(folder, '0.11.0.zip'), 'utf8')).toBe('with settings')

  const { version, artifacts } = JSON.parse(readFileSync(join(folder, 'latest.json'), 'utf8'))
  // "with settings" has 13 bytes. A single artifact shows that the second package replaced the
  // entry of the first.
  expect([version, artifacts]).toMatchObject(['0.11.0', [{ size: 13 }]])
  expect(readFileSync(join(folder, '0.9.0.zip'), 'utf8')).toBe('first')
  expect(readdirSync(folder)).not.toContain('.part')
})

test('a package leads to the server in whose folder it is made, and never to the computer that it is on', () => {
  const folder = temporaryFolder()
  const releases = join(folder, 'releases')
  expect(remarksOn(sharedSettings({}, releases))).toEqual([
    expect.stringContaining('works alone'),
    expect.stringContaining('no updates'),
  ])

  /** As a team's server does in its folder. */
  const writeAddresses = (server: string) =>
    writeFileSync(
      join(folder, 'addresses.json'),
      JSON.stringify({ PLOVIN_B2C_URL: server, PLOVIN_RELEASES_URL: `${server}/releases`, OTHER: 'secret' }),
    )
  // The file lies beside the releases folder, not in it. Its OTHER and the models key from the
  // environment must both stay out of the package.
  writeAddresses('https://plovin.example.com')
  const settings = sharedSettings({ PLOVIN_GITHUB_CLIENT_ID: 'ours', PLOVIN_MODELS_KEY: 'secret' }, releases)
  expect(settings).toEqual({
    PLOVIN_B2C_URL: 'https://plovin.example.com',
    PLOVIN_GITHUB_CLIENT_ID: 'ours',
    PLOVIN_RELEASES_URL: 'https://plovin.example.com/releases',
  })
  expect([whyUseless(settings), remarksOn(settings)]).toEqual([null, []])

  // Made elsewhere, it is told where the server is.
  const told = (PLOVIN_SERVICES_ADDRESS: string) =>
    sharedSettings({ PLOVIN_SERVICES_ADDRESS }, join(folder, 'elsewhere', 'releases'))
  // No address file lies beside this folder, so the address can come from the environment alone.
  const address = 'https://plovin.example.com'
  expect(told(address)).toEqual({ PLOVIN_SERVICES_ADDRESS: address })
  expect([whyUseless(told(address)), remarksOn(told(address))]).toEqual([null, []])
  expect(whyUseless(told('plovin.example.com'))).toContain('Use the address of your team’s server')

  // Loopback and wildcard addresses lead other computers nowhere.
  for (const address of ['http://127.0.0.1:8790', 'http://0.0.0.0:8790', 'http://[::]:8790']) {
    writeAddresses(address)
    expect(whyUseless(sharedSettings({}, releases))).toContain('PLOVIN_SERVICES_ADDRESS')
  }
  writeAddresses('http://10.0.0.4:8790')
  expect(remarksOn(sharedSettings({}, releases))).toEqual([expect.stringContaining('over https only')])
})

test.runIf(process.platform === 'linux')('what can’t be zipped is not begun', () => {
  const folder = temporaryFolder()
  const key = join(folder, 'key.pem')
  // With this PATH, neither program is found.
  const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, 'package.mjs'), folder], {
    env: { PATH: folder, PLOVIN_UPDATE_SIGNING_KEY: key },
    encoding: 'utf8',
  })
  // This message comes after the check of Node.js itself, so the test needs one that
  // whyNotPortable accepts.
  expect([status, stderr]).toEqual([1, expect.stringContaining('neither zip nor python3 was found')])
  // The key is made after the check for zip programs, so a refused start leaves none behind.
  expect(existsSync(key)).toBe(false)
})

test('tells which libraries of a Node.js other computers may lack', () => {
  const ofNode24 = [
    'linux-vdso.so.1',
    '/lib/x86_64-linux-gnu/libdl.so.2',
    '/usr/lib64/libstdc++.so.6',
  ].concat(
    ['/lib/libm.so.6', '/lib/libgcc_s.so.1', '/lib/libpthread.so.0', '/lib/libc.so.6'],
    ['/lib64/ld-linux-x86-64.so.2'],
  )
  const ofAlpine = ['/lib/ld-musl-x86_64.so.1', '/usr/lib/libstdc++.so.6', '/lib/libc.musl-x86_64.so.1']
  expect(rareLibraries([...ofNode24, ...ofAlpine])).toEqual([])
  const ofNode26 = [...ofNode24, '/lib/x86_64-linux-gnu/libatomic.so.1']
  expect(rareLibraries(ofNode26)).toEqual(['libatomic.so.1'])
  // The pattern wants a dot right after "libc", so "libcares" isn't taken for the C library.
  expect(rareLibraries(['/lib/libnode.so.108', '/lib/libcares.so.2'])).toEqual([
    'libnode.so.108',
    'libcares.so.2',
  ])
})

test.runIf(process.platform === 'linux' && npmFolder())(
  'the npm of a package installs into the user’s own folder, unless they have chosen another',
  () => {
    const folder = temporaryFolder()
    const version = join(folder, 'plovin-arbenza', '0.1.0')
    mkdirSync(version, { recursive: true })
    bringNode(version)

    const vask = join(import.meta.dirname, '..', '..', 'vask')
    // With so small an environment, npm settings of the surrounding run can't decide where the
    // package goes.
    const install = () =>
      execFileSync(join(version, 'npm'), ['install', '-g', '--install-links', vask], {
        env: { HOME: folder, PATH: process.env.PATH },
        cwd: folder,
      })
    install()
    expect(readdirSync(join(folder, '.local', 'bin'))).toEqual(['vask'])
    writeFileSync(join(folder, '.npmrc'), `prefix=${folder}/chosen`)
    install()
    expect(readdirSync(join(folder, 'chosen', 'bin'))).toEqual(['vask'])
    // By default npm would install into the folder above its Node.js, and "bin" and "lib" would
    // appear here beside the version.
    expect(readdirSync(join(folder, 'plovin-arbenza'))).toEqual(['0.1.0'])
  },
)

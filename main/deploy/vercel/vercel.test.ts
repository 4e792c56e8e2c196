import { symlinkSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { redact } from '../../core/process'
import { hostedSmokeTest } from '../checks/hosted-smoke-test'
import { testSetup } from '../steps/for-tests'
import { undoChanges } from '../way-back/undo'
import { assignAddress, vercelDns } from './address'
import { buildOnVercel } from './build'
import { vercelShop } from './for-tests'
import { detectFramework } from './framework'
import { prepareProject } from './prepare-project'
import { findPass, smokeCauses } from './smoke-test'
import { sourceOf } from './source-files'
import { variablesFor } from './variables'

const soon = { secondMs: 1 }
const HOSTNAME = 'shop.test.example.com'

async function vercel(...teams: string[]) {
  const world = await vercelShop(...teams)
  const deploy = async (given = world.step()) => {
    await prepareProject(given, soon)
    await buildOnVercel(given, soon)
    await vercelDns(given, soon)
    await assignAddress(given, soon)
    return given
  }
  return { ...world, deploy }
}

test('a commit is uploaded, built and gets the address, which a failure gives back to the version before', async () => {
  const { account, dns, shop, step, deploy } = await vercel('acme')
  shop.write('package.json', '{"dependencies":{"next":"1"}}')
  shop.write('copy.md', 'A shop\n')
  symlinkSync('/etc/passwd', join(shop.path, 'link'))
  shop.commit('bytes', '\u00ff\u0000')
  shop.git('remote', 'set-url', 'origin', 'https://ana:token@git.example.com/shop')
  account.triesForCertificate = 2
  const setup = testSetup({ env: { KEY: 'value', DB: 'postgres://localhost/shop' }, derived: ['DB'] })
  const first = await deploy(step({ setup }))
  expect(account.projects).toMatchObject([{ name: 'shop', framework: 'nextjs', variables: { KEY: 'value' } }])
  const [deployment] = account.deployments
  expect(deployment?.files.map(({ file }) => file)).toEqual(['README.md', 'bytes', 'copy.md', 'package.json'])
  expect(account.uploads).toBe(3)
  expect(deployment?.gitMetadata.remoteUrl).toBe('https://git.example.com/shop')
  expect(dns.records).toMatchObject([{ name: HOSTNAME, type: 'CNAME', proxied: false }])
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_1' })
  expect(first.lines.join()).toMatch(/Left out DB:.*Left out link .*Module not found.*in 15 s/)
  first.plan.changes = []

  shop.commit('a.txt', '2')
  const second = await deploy()
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_2' })
  expect(second.saved.changes).toEqual([{ kind: 'alias', name: HOSTNAME, before: 'dpl_1', now: 'dpl_2' }])
  // Begun before it, and built more slowly.
  const older = step({ deployment: { ...first.deployment, id: 'older' } })
  await expect(deploy(older)).rejects.toThrow(`A newer deployment has ${HOSTNAME}.`)
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_2' })
  expect(await undoChanges(second)).toEqual([{ kind: 'alias', name: HOSTNAME, to: 'dpl_1', error: null }])
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_1' })

  const third = await deploy()
  account.aliases[HOSTNAME] = 'dpl_1234'
  account.deployments.push({ ...account.deployments[0]!, id: 'dpl_1234' })
  expect(await undoChanges(third)).toEqual([])
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_1234' })

  // Another product of the same folder name would get this one's variables.
  const { facts } = first.project
  const twin = {
    id: 'twin',
    name: 'Shop',
    stages: [],
    facts: { ...facts, repositoryUrl: 'https://github.com/other/shop' },
  }
  await prepareProject(step({ project: twin }), soon)
  expect(account.projects.map(({ name }) => name)).toEqual(['shop', expect.stringMatching(/^shop-/)])
})

test('a build is never started twice: not after a crash, and not when Vercel’s answer was lost', async () => {
  const { account, server, step } = await vercel()
  account.hidesNewDeployments = true
  const given = step()
  await prepareProject(given, soon)
  expect(given.plan.vercel).toMatchObject({ team: 'Personal account', project: 'shop' })
  expect(await buildOnVercel(given, soon)).toMatchObject({ detail: 'dpl_1 · dpl_1.vercel.example · ready' })
  expect(await buildOnVercel(given, soon)).toMatchObject({ detail: expect.stringContaining('already built') })
  Object.assign(given.plan.vercel!, { deploymentId: null })
  account.deployments[0]!.states = ['BUILDING', 'READY']
  await buildOnVercel(given, soon)
  expect(given.lines).toContain('info Following dpl_1: Vercel is already building this commit.')
  expect(account.deployments).toHaveLength(1)

  account.hidesNewDeployments = false
  account.builds.push(['ERROR'])
  await prepareProject(given, soon)
  await expect(buildOnVercel(given, soon)).rejects.toMatchObject({
    message: 'The build on Vercel failed.',
    causes: ['Module not found', 'The whole build log is on Vercel.'],
    failure: { toolId: null },
  })
  const { create_deployment: create } = account.tools
  account.tools.create_deployment = args => {
    account.tools.create_deployment = create!
    create!(args)
    throw new Error('socket hang up')
  }
  server.plan('POST /mcp', { status: 503 })
  expect(await buildOnVercel(given, soon)).toMatchObject({
    detail: expect.stringMatching(/^dpl_3 .* ready$/),
  })
  expect(account.deployments).toHaveLength(3)
})

test('what Vercel doesn’t do although it answers well ends the step', async () => {
  const { account, shop, step } = await vercel()
  account.lockedVariables = ['DATABASE_URL']
  const given = step({ setup: testSetup({ env: { DATABASE_URL: 'postgres://db', KEY: 'value' } }) })
  await expect(prepareProject(given, soon)).rejects.toThrow(
    'Vercel didn’t take DATABASE_URL: This variable was set by an integration.',
  )
  account.lockedVariables = []
  await prepareProject(given, soon)
  account.builds.push(['BLOCKED'])
  await expect(buildOnVercel(given, soon)).rejects.toThrow('Vercel has blocked the deployment.')

  // What git has of a file that it keeps with git-lfs, and the file itself.
  const id = 'ab'.repeat(32)
  shop.commit('film.mp4', `version https://git-lfs.github.com/spec/v1\noid sha256:${id}\nsize 6\n`)
  const large = step()
  await prepareProject(large, soon)
  await expect(buildOnVercel(large, soon)).rejects.toThrow(
    /^film\.mp4 is kept with Git LFS, and its content isn’t on /,
  )
  shop.write(`.git/lfs/objects/ab/ab/${id}`, 'A film')
  await buildOnVercel(large, soon)
  const film = account.deployments[0]?.files.find(({ file }) => file === 'film.mp4')
  expect(film?.size).toBe(6)
  expect(account.files.get(film?.sha ?? '')).toBe('A film')
})

test('what only the user can decide or allow is asked of them', async () => {
  const { account, server, step } = await vercel('acme', 'other')
  await expect(prepareProject(step(), soon)).rejects.toThrow('Your Vercel account has 2 teams')
  const gone = testSetup({ vercel: { team: 'gone', project: null } })
  await expect(prepareProject(step({ setup: gone }), soon)).rejects.toThrow('isn’t in your account any more')
  const setup = testSetup({ vercel: { team: 'other', project: 'web' } })
  const given = step({ setup, environment: 'production' })
  await prepareProject(given, soon)
  expect(given.plan.vercel).toMatchObject({ teamId: 'team_other', project: 'web' })
  expect(account.projects).toMatchObject([{ name: 'web', autoAssignCustomDomains: false }])
  delete account.tools.upload_file
  await expect(prepareProject(given, soon)).rejects.toThrow('doesn’t offer upload_file')
  server.revokeTokens()
  await expect(prepareProject(given, soon)).rejects.toMatchObject({
    causes: [expect.stringContaining('Authorize Vercel again')],
    failure: { toolId: 'vercel', unreachable: false },
  })
  await server.close()
  await expect(prepareProject(given, soon)).rejects.toMatchObject({ failure: { unreachable: true } })
})

test('a protected deployment is tested with a secret that nobody gets to see', async () => {
  const { step } = await vercel()
  const given = step({ tools: [] })
  await prepareProject(given, soon)
  const seen: unknown[] = []
  const site = createServer(({ url, headers: { host, 'x-vercel-protection-bypass': secret } }, response) => {
    if (url === '/locked') response.statusCode = 401
    if (!host?.startsWith('127.0.0.2')) response.setHeader('x-vercel-id', 'fra1::1')
    if (!host?.startsWith('127.0.0.1')) seen.push(secret)
    else if (secret !== 'bypass-secret-0123') response.statusCode = 401
    // First to the language of the visitor, and then to somebody else.
    else if (url === '/') response.writeHead(307, { location: '/en' })
    else response.writeHead(307, { location: `http://localhost:${port}/` })
    response.end()
  })
  await new Promise<void>(resolve => site.listen(0, resolve))
  onTestFinished(() => void site.close())
  const { port } = site.address() as AddressInfo
  const base = `http://127.0.0.1:${port}`
  const mark = { header: 'x-vercel-id', service: 'Vercel' }
  const causes = () => []
  await expect(hostedSmokeTest(given, base, { causes })).rejects.toThrow('GET / answered 401')
  const options = { causes, mark, findPass: () => findPass(given, soon) }
  expect(await hostedSmokeTest(given, base, options)).toEqual({ detail: 'GET / → 200', used: false })
  expect(seen).toEqual([undefined])
  const parked = `http://127.0.0.2:${port}`
  expect((await hostedSmokeTest(given, parked, options)).detail).toBe('GET / → 200 · not from Vercel')
  expect(given.saved.elsewhere).toBe('127.0.0.2')
  const locked = { ...given, setup: testSetup({ smokePaths: ['/locked'] }) }
  await expect(hostedSmokeTest(locked, parked, options)).rejects.toThrow('GET /locked answered 401')
  expect(seen).toEqual([undefined, undefined, undefined])
  expect(given.lines.join()).not.toContain('bypass-secret')
  expect(redact('?x=bypass-secret-0123')).not.toContain('0123')
  expect(smokeCauses({ status: 403 }, false, '')[0]).toContain('couldn’t get')
  expect(smokeCauses({ status: null, trouble: 'certificate' }, false, HOSTNAME)[0]).toContain('still issuing')
})

test('a commit that is too large is refused before anything is sent', async () => {
  const { shop } = await vercel()
  shop.commit('a.txt', 'x'.repeat(93))
  await expect(sourceOf(shop.checkout, 'HEAD', 99)).rejects.toThrow('too much to upload')
  expect((await sourceOf(shop.checkout, 'HEAD', 100)).files).toHaveLength(2)
})

test.each([
  ['http://localhost:3000', false],
  ['postgres://ana:secret@db:5432/shop', false],
  ['db', false],
  ['https://db.example.com', true],
  ['adb:1', true],
])('a value that was worked out, %s, is sent: %s', (value, isSent) => {
  const { leftOut } = variablesFor({ env: { A: value, B: value }, derived: ['A', 'GONE'] }, ['db'])
  expect(leftOut).toEqual(isSent ? [] : ['A'])
})

test.each([
  ['{"devDependencies":{"vite":"1"},"dependencies":{"astro":"1"}}', 'astro'],
  ['{"dependencies":{"left-pad":"1"}}', null],
  ['no JSON', null],
])('%s has the preset %s', (text, preset) => expect(detectFramework(text)).toBe(preset))

/*
 * Runs the build check on small throwaway products and compares its outcome, its findings and what
 * it leaves behind in Docker. The first group builds and starts containers with a working engine,
 * sometimes through a shell script called `docker` that spoils one subcommand and passes the
 * others on. The tests below it need no engine: such a script plays Docker alone, or Docker is
 * missing altogether. Tests of the first group share that engine and the numbering of products, so
 * each has to end without containers, or the next one's look at them would fail.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { stringify } from 'yaml'
import { findCompose } from '../../../../../scripts/compose.mjs'
import { describeOnHost } from '../../../../../test/deploy-host'
import type { CheckContext } from '../../definition'
import { testContext, testProduct } from '../../for-tests'
import { build } from './check'

/** A product whose image runs a script of Node.js. */
const dockerfile = (script: string, ...more: string[]) =>
  ['FROM node:22-slim', ...more, `CMD ["node", "-e", ${JSON.stringify(script)}]`, ''].join('\n')

const server = (status: number, host = '0.0.0.0') =>
  `console.log('ready'); require('http').createServer((_, a) => a.writeHead(${status}).end()).listen(3000, '${host}')`

/** Gives the script's folder, which goes first on the search path. */
function dockerScript(script: string): string {
  // The space in the prefix puts a space into the path of the command, so a call that splits its
  // path at spaces would fail here.
  const folder = mkdtempSync(join(tmpdir(), 'docker '))
  // Registered before the file is written, so the folder goes even when writing or the test fails.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  // Without the executable bits, the search path would not offer this file as a command.
  writeFileSync(join(folder, 'docker'), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  return folder
}

await describeOnHost('with a real engine', ({ engine }) => {
  // The name has to become "shop-cafe" and the commit "1a2b3c4" in the image's tag. `more` comes
  // last, so a test can replace the environment with one whose `docker` is spoilt.
  const contextOf = (content: string, more: Partial<CheckContext> = {}, name = 'Shop & Café') =>
    testContext(testProduct({ 'package.json': { name }, Dockerfile: content }), {
      shellEnv: engine.env,
      commit: { sha: '1a2b3c4d5e', branch: 'stage' },
      ...more,
    })
  // Without containers the output is empty, and splitting it gives one empty name. The filter
  // makes that an empty list.
  const containers = () => engine.docker('ps', '-a', '--format', '{{.Names}}').split('\n').filter(Boolean)

  test('the image is built, started and asked, and only the image stays', async () => {
    // The end of a container's name is its time of creation in base 36, so a name can claim any
    // age without waiting for it.
    const name = (ageMs: number) => `plovin-ci-shop-${(Date.now() - ageMs).toString(36)}`
    const leave = (project: string, container: string) => {
      const labels = ['--label', 'plovin.purpose=ci', '--label', `plovin.project=${project}`]
      engine.docker('create', '--name', container, ...labels, 'node:22-slim', 'node')
    }
    // Of the three, only this one may be removed: it belongs to the project and claims 11 minutes.
    // One minute is too young, as another run may still use it, and the one of 12 minutes carries
    // another project's label.
    const old = name(11 * 60_000)
    const young = name(60_000)
    const foreign = name(12 * 60_000)
    leave('prj_1', old)
    leave('prj_1', young)
    leave('prj_2', foreign)

    // Two ports are exposed and only 3000 answers, so the check has to find the right one. A
    // redirect counts as an answer. The volume gets no name, so it would stay behind if the
    // container were removed without it.
    const { context, lines } = await contextOf(dockerfile(server(302), 'EXPOSE 22 3000', 'VOLUME /data'))
    expect(await build.run(context)).toMatchObject({
      hasLooked: true,
      status: 'passed',
      findings: [],
      summary: 'Image built; the container answers HTTP 302 on port 3000',
      config: {
        tool: expect.stringMatching(/^Docker \d+\./),
        command: expect.stringMatching(
          /^docker build .* && docker run -d --name plovin-ci-shop-cafe-\w+ .* -p 127\.0\.0\.1::22\/tcp -p 127\.0\.0\.1::3000\/tcp /,
        ),
        settings: [{ label: 'Image', value: 'plovin-ci/shop-cafe:1a2b3c4' }],
      },
      output: {
        stats: [
          { label: 'Image' },
          { label: 'Build time' },
          { label: 'Image size', value: expect.stringMatching(/^\d+ MB$/) },
          { label: 'Port', value: '3000/tcp' },
          { label: 'HTTP', value: '302' },
        ],
      },
    })
    expect(lines.map(({ text }) => text)).toContain('HTTP 302')
    // The container of this run is gone and so is the old one. Both sides are sorted, as the order
    // in which Docker lists them doesn't matter here.
    expect(containers().sort()).toEqual([foreign, young].sort())
    expect(engine.docker('volume', 'ls', '-q')).toBe('')
    // Later tests expect no containers at all, so the two that rightly stayed are removed by hand.
    engine.docker('rm', young, foreign)
  })

  test.runIf(findCompose())(
    'what a compose file builds is started together, as a deployment does it',
    async () => {
      // It listens only after `api` has answered under its service name. HTTP 200 from `web`
      // therefore shows that both run in one network.
      const web = `require('http').get('http://api:3000', () => { ${server(200)} })`
      const started = async (api: string, example: object) => {
        // `${API_KEY:?}` makes Compose refuse to start while the variable is unset or empty. That
        // is what tells the case with an example file from the one without.
        const compose = {
          // biome-ignore lint/suspicious/noTemplateCurlyInString: that is how it stands in the file
          api: { build: './api', container_name: 'api', environment: { KEY: '${API_KEY:?}' } },
          web: { build: './web', ports: ['80:3000'], restart: 'always', depends_on: ['api'] },
        }
        const files = { 'api/Dockerfile': dockerfile(api), 'web/Dockerfile': dockerfile(web), ...example }
        const root = testProduct({ ...files, 'compose.yaml': stringify({ services: compose }) })
        const { context } = await testContext(root, { shellEnv: engine.env })
        const { status, summary, findings } = await build.run(context)
        // The outcomes of the whole product and of each image are joined by " · ". Only the first
        // part is about the containers that run together.
        return [status, summary.split(' · ')[0], findings.map(({ rule, title }) => `${rule}: ${title}`)]
      }
      const example = { '.env.example': 'API_KEY=x\n' }
      const together = 'api, web run together; web: Image built; the container answers HTTP 200 on port 3000'
      expect(await started(server(200), example)).toEqual(['passed', together, []])
      const fallen = 'api exited with code 1'
      // An uncaught error ends Node.js with code 1, which the summary has to pass on along with
      // the service's name.
      expect(await started(`throw new Error('No')`, example)).toEqual([
        'failed',
        fallen,
        [`docker.run: ${fallen}`],
      ])
      // Nobody can know its variables.
      expect(await started(server(200), {})).toMatchObject([
        'needs_review',
        expect.stringContaining('only by stage 08'),
        [expect.stringMatching(/^plovin\.setup\.compose/)],
      ])
      // A product with one image may need others, too.
      const needy = `require('http').get('http://store:3000', () => { ${server(200)} }).on('error', () => process.exit(1))`
      // `web` exits with code 1 when it can't reach `store`, so started alone it would fail. The
      // run passes only if the stack is started first and the image is then merely built, which is
      // why the summary ends with "Image built" and names no container for it.
      const services = {
        web: { build: '.', ports: ['80:3000'], depends_on: ['store'], restart: 'always' },
        store: { image: 'node:22-slim', command: ['node', '-e', server(200)], expose: [3000] },
      }
      const files = { Dockerfile: dockerfile(needy, 'EXPOSE 3000'), 'compose.yaml': stringify({ services }) }
      const { context } = await testContext(testProduct(files), { shellEnv: engine.env })
      expect(await build.run(context)).toMatchObject({
        status: 'passed',
        findings: [],
        summary: expect.stringMatching(/^store, web run together; .* · Image built$/),
      })
      // Stacks that have passed, fallen or never started must all leave neither containers nor a
      // network.
      expect(containers()).toEqual([])
      expect(engine.docker('network', 'ls', '--quiet', '--filter', 'name=plovin')).toBe('')
    },
  )

  // All cases have the same commit, so only the product's name keeps their image tags apart. The
  // count goes on across tests: a case that only pretends to build must not find the image of an
  // earlier one.
  let products = 0
  /** At the same time: each of them takes a while to be believed. */
  async function runAll(
    cases: readonly (readonly [content: string, more: Partial<CheckContext>, ...unknown[]])[],
  ) {
    // Outcomes come back in the order of the cases, whichever ends first, so callers can compare
    // them by position.
    const contexts = cases.map(([content, more]) => contextOf(content, more, `shop ${++products}`))
    return Promise.all((await Promise.all(contexts)).map(({ context }) => build.run(context)))
  }

  test('what the product does wrong is a finding of its own', async () => {
    // Without `found` the findings must be empty, and with it there must be exactly one, since
    // arrays are matched by length, too.
    const run = (status: string, summary: string, found?: object) => ({
      hasLooked: true,
      status,
      summary,
      findings: found ? [found] : [],
    })
    const crash = `console.log('no DATABASE_URL'); process.exit(3)`
    // The delayed crash comes after 12 seconds, when the check is already asking the port, and
    // must still be reported as an exit with code 3, not as silence. The failed build's title may
    // not start with the "#" of a build step's number.
    const cases: [content: string, outcome: object][] = [
      [dockerfile(''), run('passed', 'Image built; the container ran and exited cleanly')],
      [dockerfile('setInterval(() => {}, 1000)'), run('passed', 'Image built; the container keeps running')],
      [
        dockerfile(crash),
        run('failed', 'The container exited with code 3', {
          title: 'The container exits with code 3 right after starting',
          severity: 'high',
          rule: 'docker.run',
          snippet: 'no DATABASE_URL',
        }),
      ],
      // The container ends while it is being asked.
      [
        dockerfile(`setTimeout(() => { ${crash} }, 12_000)`, 'EXPOSE 3000'),
        run('failed', 'The container exited with code 3', { snippet: 'no DATABASE_URL' }),
      ],
      [
        'FROM node:22-slim\nCMD ["not-there"]\n',
        run('failed', 'The container didn’t start', {
          rule: 'docker.run',
          snippet: expect.stringContaining('"not-there": executable file not found'),
        }),
      ],
      [
        dockerfile(server(503), 'EXPOSE 3000'),
        run('needs_review', 'The container answers HTTP 503 on port 3000', {
          severity: 'medium',
          title: 'The app answers HTTP 503 on /',
          rule: 'docker.http',
          snippet: 'ready',
        }),
      ],
      [
        dockerfile('', `RUN node -e "console.log('Error: no left-pad'); process.exit(4)"`),
        run('failed', 'docker build failed', {
          title: expect.stringMatching(/^docker build failed: (?!#).*exit code: 4$/),
          file: 'Dockerfile',
          rule: 'docker.build',
          snippet: expect.stringContaining('no left-pad'),
        }),
      ],
    ]
    // Started first but awaited last, so that its long wait runs alongside the other cases.
    const silent = runAll([[dockerfile(server(200, '127.0.0.1'), 'EXPOSE 3000'), {}]])
    expect(await runAll(cases.map(([content]) => [content, {}]))).toMatchObject(
      cases.map(([, outcome]) => outcome),
    )
    // The silent container has been asked for long enough.
    const now = Date.now
    // The jump of a minute ends the wait for the silent container early. It may come only once the
    // other cases are done, since it would cut their waits short as well. The mock calls the saved
    // function, as calling `Date.now` would call itself.
    vi.spyOn(Date, 'now').mockImplementation(() => now() + 60_000)
    onTestFinished(() => void vi.restoreAllMocks())
    expect(await silent).toMatchObject([
      run('needs_review', 'The container runs but doesn’t answer on port 3000', {
        rule: 'docker.http',
        fixHint: expect.stringContaining('0.0.0.0'),
      }),
    ])
    expect(containers()).toEqual([])
  })

  // The script sees each call first, and whatever it doesn't end goes on to the engine's `docker`
  // with the same arguments. That one is called by its full path, because the name alone would
  // find this script again.
  const instead = (script: string) => {
    const PATH = `${dockerScript(`${script}\nexec '${engine.folder}/bin/docker' "$@"`)}:${engine.env.PATH}`
    return { shellEnv: { ...engine.env, PATH } }
  }
  // `hasLooked` has to be false: a run that failed for the computer's sake must not make earlier
  // findings count as fixed.
  const setup = (title: string | RegExp) => ({
    hasLooked: false,
    status: 'failed',
    findings: [{ rule: 'plovin.setup.docker', title: expect.stringMatching(title) }],
  })

  test('what this computer lacks is no fault of the product, and proves nothing', async () => {
    // The subcommand fails without a word, so the check can go only by the exit code.
    const silent = (command: string) => instead(`[ "$1" = ${command} ] && exit 1`)
    // Only a build with BuildKit gets this message. The second try sets `DOCKER_BUILDKIT` to 0 and
    // so reaches the engine, which shows that the fallback works.
    const noBuildx = instead(
      `[ "$DOCKER_BUILDKIT" = 1 ] && echo 'ERROR: BuildKit is enabled but the buildx component is missing or broken.' >&2 && exit 1`,
    )
    const asked = dockerfile(server(200), 'EXPOSE 3000')
    // The build was killed or ran out of time, so no step is named as failed. The finding is still
    // `docker.build`, but it proves nothing about the product.
    const failed = (rule: string) => ({ hasLooked: false, status: 'failed', findings: [{ rule }] })
    // "non-zero code: 4" is how the classic builder words a failed step, where BuildKit says "exit
    // code: 4", so that title shows which one has run. A `RUN --mount` can't be built without
    // BuildKit, and here has to lead to the hint about buildx.
    const cases: [content: string, more: Partial<CheckContext>, outcome: object][] = [
      ['FROM acme/none:1\n', {}, setup('Docker couldn’t download the base image')],
      [asked, silent('inspect'), setup('Docker stopped answering')],
      [asked, silent('port'), setup('Docker stopped answering')],
      [asked, instead('[ "$1" = build ] && kill -9 $$'), failed('docker.build')],
      [asked, { ...instead('[ "$1" = build ] && sleep 60'), timeoutMs: 3000 }, failed('docker.build')],
      [asked, instead('[ "$1" = build ] && exit 0'), setup(/doesn’t find it$/)],
      // Without its ports, the container could only be started for the whole network to see.
      [asked, silent('image'), setup(/doesn’t find it$/)],
      [asked, instead('[ "$1" = run ] && exit 0'), setup('Docker stopped answering')],
      [dockerfile('', 'RUN node --version'), noBuildx, { status: 'passed' }],
      [
        dockerfile('', 'RUN node -e "process.exit(4)"'),
        noBuildx,
        { hasLooked: true, findings: [{ title: expect.stringMatching(/non-zero code: 4$/) }] },
      ],
      [dockerfile('', 'RUN --mount=type=cache,target=/cache true'), noBuildx, setup(/buildx/)],
    ]
    expect(await runAll(cases)).toMatchObject(cases.map(([, , outcome]) => outcome))
    expect(containers()).toEqual([])
  })

  test('nothing is left of a check that is stopped, whatever it is doing', async () => {
    // Each product stays in its step for long enough to be stopped there: a build step that sleeps
    // for more than a day, a server that starts, and one that never answers.
    const cases = [
      ['building', dockerfile('', 'RUN node -e "setTimeout(() => {}, 1e8)"')],
      ['starting', dockerfile(server(200), 'EXPOSE 3000')],
      ['probing HTTP', dockerfile(server(200, '127.0.0.1'), 'EXPOSE 3000')],
    ].map(([step, content]): [string, Partial<CheckContext>] => {
      const stop = new AbortController()
      // "building" is reported before Docker is called, so three seconds pass until the build is
      // likely to be under way. The other steps are stopped as soon as the callback has returned.
      const end = () => setTimeout(() => stop.abort(), step === 'building' ? 3000 : 0)
      return [
        content!,
        {
          signal: stop.signal,
          progress: sub => {
            if (sub === step) end()
          },
        },
      ]
    })
    // A stopped check may end in several ways, but it must return an outcome, and never one that
    // has passed.
    for (const outcome of await runAll(cases)) expect(outcome).not.toMatchObject({ status: 'passed' })
    expect(containers()).toEqual([])
  })
})

test.each([
  [
    null,
    'Docker isn’t installed on this computer.',
    /^Install Docker Desktop .*, then run Build & run again\.$/,
  ],
  ['Cannot connect to the Docker daemon', 'Docker isn’t running.', /^Start Docker Desktop, then/],
  ['500 Internal Server Error', 'Docker Desktop is open, but its engine isn’t answering.', /^Start/],
  [
    'Got permission denied while trying to connect',
    'Docker is running, but your user may not use it.',
    /group/,
  ],
])('Docker that says “%s” can’t build', async (said, message, hint) => {
  // The search path has nothing but this script, so an installed Docker can't answer instead. For
  // `null` it is the product's folder, where there is no `docker` at all.
  const PATH = dockerScript(`echo '${said}' >&2; exit 1`)
  const root = testProduct({ Dockerfile: dockerfile('') })
  const { context } = await testContext(root, { shellEnv: { PATH: said ? PATH : root } })
  expect(await build.run(context)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    summary: message,
    findings: [{ title: message, rule: 'plovin.setup.docker', fixHint: expect.stringMatching(hint) }],
  })
})

/** An engine that has built and run whatever it is asked for. It says from which files. */
const ENGINE = `case "$1" in
  version) echo 28.1 ;;
  build) echo "$PWD: "$(ls) >&2 ;;
  image) echo 1000000 ;;
  inspect) echo exited 0 ;;
esac`

test('images are built from what a deployment has, each in its own folder', async () => {
  // The usual search path stays behind the script's folder, because the script itself calls `ls`.
  const shellEnv = { PATH: `${dockerScript(ENGINE)}:${process.env.PATH}` }
  // Unlike the working folder, this copy has no `node_modules`. The listing "api: Dockerfile
  // api.py" therefore shows that the image was built from the copy.
  const merged = testProduct({ 'api/Dockerfile': '', 'api/api.py': '', 'web/Dockerfile': '' })
  const buildOf = async (files: Parameters<typeof testProduct>[0]) => {
    const root = testProduct({ ...files, 'api/node_modules/a.js': '' })
    const { context, lines } = await testContext(root, { shellEnv, asMerged: work => work(merged) })
    const outcome = await build.run(context)
    // Takes the last folder and its files out of a logged line: "/tmp/x/api: Dockerfile api.py"
    // gives "api: Dockerfile api.py". Other lines give an empty list and vanish.
    return { outcome, built: lines.flatMap(({ text }) => /\/(\w+: .*)/.exec(text)?.[1] ?? []) }
  }
  const api = { 'api/Dockerfile': '', 'api/api.py': '' }
  // Only `api` is built although the copy has `web` as well, since the packages are those of the
  // working folder. A single image without a compose file is also started, and the script reports
  // it as "exited 0".
  const one = await buildOf(api)
  expect(one.built).toEqual(['api: Dockerfile api.py'])
  expect(one.outcome).toMatchObject({
    status: 'needs_review',
    findings: [{ rule: 'plovin.missing.dockerfile' }],
    summary: expect.stringContaining('api: Image built; the container ran and exited cleanly'),
  })
  // With two images none is started alone. The empty compose file builds nothing, so the check can
  // only say that they weren't tried together.
  const both = await buildOf({ ...api, 'web/Dockerfile': '', 'compose.yaml': '' })
  expect(both.built).toEqual(['api: Dockerfile api.py', 'web: Dockerfile'])
  expect(both.outcome).toMatchObject({ hasLooked: true, findings: [{ rule: 'plovin.setup.compose' }] })
})

test('an image that copies the workspace’s lockfile is built from the whole repository', async () => {
  // The flag and the continued line both have to be read past to find `package.json` and
  // `yarn.lock`. Neither is in `apps/web` and both are at the root, which decides for the whole
  // repository.
  const Dockerfile = 'FROM node\nCOPY --chown=node package.json \\\n  yarn.lock ./\nCOPY apps/web apps/web\n'
  const root = testProduct({ 'package.json': {}, 'yarn.lock': '', 'apps/web/Dockerfile': Dockerfile })
  const shellEnv = { PATH: `${dockerScript(ENGINE)}:${process.env.PATH}` }
  const { context, lines } = await testContext(root, { shellEnv })
  await build.run(context)
  const said = lines.map(({ text }) => text)
  // Built from the root, the Dockerfile needs its path from there. The listing below confirms the
  // folder itself.
  expect(said).toContainEqual(expect.stringMatching(/ -f apps\/web\/Dockerfile \.$/))
  expect(said).toContainEqual(expect.stringMatching(/: apps package\.json yarn\.lock$/))
})

test.each([
  [null, false, 'needs_review', 'Nothing to build: no Dockerfile and no build script', []],
  ['exit 0', true, 'needs_review', 'Built with the build script; no Dockerfile', []],
  ['echo no-such-module; exit 1', false, 'failed', 'The build failed', ['script.build']],
])(
  'without a Dockerfile, and with the build script “%s”',
  async (script, hasLooked, status, summary, rules) => {
    const { context } = await testContext(
      testProduct({ 'package.json': { scripts: script ? { build: script } : {} } }),
    )
    const outcome = await build.run(context)
    expect(outcome).toMatchObject({ hasLooked, status, summary })
    // The missing Dockerfile is added behind whatever the build script has found, so it comes last
    // even when the script fails.
    expect(outcome.findings.map(({ rule }) => rule)).toEqual([...rules, 'plovin.missing.dockerfile'])
  },
)

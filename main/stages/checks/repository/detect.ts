// Finds out what kind of project the checkout holds, from the files at its root and at that of each package in it. They come from
// others: a link that leads out isn't followed.

import { readdir } from 'node:fs/promises'
import { basename, join, posix } from 'node:path'
import { parse } from 'jsonc-parser'
import { run } from '../../../core/process'
import { readInside } from '../../../git'
import { isObject } from '../../common/text'
import type { PackageManager, RepoFacts } from './records'
import { isInWorkspace, linkedIn, workspacesOf } from './workspaces'

const scripted = (base: string) => ['ts', 'mts', 'cts', 'js', 'mjs', 'cjs'].map(end => `${base}.${end}`)

/** The first that is there counts. */
const NAMES = {
  lockfile: [
    'pnpm-lock.yaml',
    'yarn.lock',
    'bun.lockb',
    'bun.lock',
    'package-lock.json',
    'npm-shrinkwrap.json',
  ],
  eslint: [
    ...scripted('eslint.config'),
    ...['', '.js', '.cjs', '.json', '.yml', '.yaml'].map(end => `.eslintrc${end}`),
  ],
  biome: ['biome.json', 'biome.jsonc'],
  vitest: [...scripted('vitest.config'), ...scripted('vitest.workspace')],
  jest: [...scripted('jest.config'), 'jest.config.json'],
  playwright: scripted('playwright.config'),
  elsewhere: [
    'pnpm-workspace.yaml',
    'pyproject.toml',
    'requirements.txt',
    'setup.py',
    'go.mod',
    'Cargo.toml',
    'pom.xml',
    'build.gradle',
    'build.gradle.kts',
    'Gemfile',
    'composer.json',
    'mix.exs',
    'Package.swift',
    'pubspec.yaml',
  ],
  python: ['pyproject.toml', 'setup.cfg', 'setup.py', 'requirements.txt', 'manage.py'],
  ruff: ['ruff.toml', '.ruff.toml'],
  mypy: ['mypy.ini', '.mypy.ini'],
  docker: ['Dockerfile', 'dockerfile', 'Containerfile'],
  compose: ['compose.yaml', 'compose.yml', 'docker-compose.yml', 'docker-compose.yaml'],
} as const

/** Never fails: what is missing or can't be read isn't there. */
export async function detect(root: string): Promise<RepoFacts> {
  const [whole, dirs] = await Promise.all([factsOf(root), packagesIn(root)])
  const packages: RepoFacts[] = []
  for (const part of await Promise.all(dirs.map(dir => factsOf(root, dir)))) {
    packages.push(asMember(part, [whole, ...packages]))
  }
  return { ...whole, packages }
}

/** With what it has from the one above that it is installed with. */
function asMember(part: RepoFacts, others: readonly RepoFacts[]): RepoFacts {
  const { node, dir } = part
  const above = others.findLast(other => {
    const below = other.dir ? `${other.dir}/` : ''
    return dir.startsWith(below) && isInWorkspace(dir.slice(below.length), other.node?.workspaces ?? [])
  })
  return node && above
    ? { ...part, node: { ...node, isMember: true, pm: above.node!.pm, lockfile: null } }
    : part
}

const GIT_MS = 30_000
/** What is made, copied or shown off there is no part of the product, and may be broken on purpose. */
const NO_PACKAGE =
  /(?:^|\/)(?:\.[^/]+|node_modules|venv|site-packages|vendor|testdata|(?:__)?fixtures?(?:__)?|templates?|examples?)\//

export const isExample = (path: string): boolean => NO_PACKAGE.test(path)

/** The folders below the root that are packages, those above others first. Git knows what is the product's. */
async function packagesIn(root: string): Promise<string[]> {
  const files = ['package.json', 'tsconfig.json', 'go.mod', ...NAMES.python, ...NAMES.docker].map(
    name => `*/${name}`,
  )
  const list = ['ls-files', '-z', '--cached', '--others', '--exclude-standard', '--', ...files]
  const options = { cwd: root, timeoutMs: GIT_MS }
  const { code, stdout } = await run('git', ['-c', 'core.fsmonitor=false', ...list], options)
  const paths = code === 0 ? stdout.split('\0').filter(path => path && !isExample(path)) : []
  return [...new Set(paths.map(path => posix.dirname(path)))].sort()
}

async function factsOf(top: string, dir = ''): Promise<RepoFacts> {
  const root = join(top, dir)
  const names = new Set(await readdir(root).catch(() => []))
  const first = (of: keyof typeof NAMES) => NAMES[of].find(name => names.has(name)) ?? null
  const text = (path: string) => readInside(top, posix.join(dir, path)).catch(() => null)
  const isPython = first('python') !== null
  const [packageText, goModule, pythonSettings, properties, workspaces] = await Promise.all([
    text('package.json'),
    names.has('go.mod') ? text('go.mod') : null,
    isPython ? Promise.all([text('pyproject.toml'), text('setup.cfg')]).then(all => all.join('\n')) : '',
    text('sonar-project.properties'),
    text('pnpm-workspace.yaml'),
  ])
  const pack = recordIn(packageText)
  const lockfile = first('lockfile')
  const dependencies = { ...textsIn(pack?.dependencies), ...textsIn(pack?.devDependencies) }
  return {
    root,
    dir,
    packages: [],
    node: pack && {
      pm: managerOf(lockfile),
      lockfile,
      isMember: false,
      workspaces: [...workspacesOf(pack, workspaces), ...linkedIn(dependencies)],
      scripts: textsIn(pack.scripts),
      deps: new Set(Object.keys(dependencies)),
      isInstalled: names.has('node_modules'),
      // The packages of a workspace may have dependencies where the root has none.
      hasInstallWork: hasPackages(pack) || workspaces !== null || (!dir && hasInstallScript(pack)),
    },
    python: isPython
      ? {
          hasRuff: first('ruff') !== null || /^\[tool\.ruff\b/m.test(pythonSettings),
          mypyArgs: mypyIn(first('mypy') && (await text(first('mypy')!)), pythonSettings),
          manager: names.has('uv.lock') ? 'uv' : names.has('poetry.lock') ? 'poetry' : null,
        }
      : null,
    goModule: /^module[ \t]+"?([^\s"]+)/m.exec(goModule ?? '')?.[1] ?? null,
    tsconfigs: names.has('tsconfig.json') ? await projectsOf('tsconfig.json', text) : [],
    eslintConfig: first('eslint') ?? (pack?.eslintConfig ? 'package.json' : null),
    biomeConfig: first('biome'),
    vitestConfig: first('vitest'),
    jestConfig: first('jest'),
    playwrightConfig: first('playwright'),
    dockerfile: first('docker'),
    composeFile: first('compose'),
    sonarProperties: properties === null ? null : readProperties(properties),
    otherCodeFile: first('elsewhere') ?? (pack?.workspaces ? 'package.json' : null),
    name:
      (typeof pack?.name === 'string' && pack.name.replace(/^@[^/]*\//, '').trim()) ||
      basename(root) ||
      'project',
  }
}

/** Reads mypy's own file, which counts first, or those that it shares with others. */
function mypyIn(own: string | null, shared: string): string[] | null {
  const [, after] = shared.split(/^\[(?:tool\.)?mypy\]$/m)
  const settings = own ?? after?.split(/^\[/m)[0] ?? null
  if (settings === null) return null
  if (/^(?:files|packages|modules)\s*=/m.test(settings)) return []
  return ['.']
}

const managerOf = (lockfile: string | null): PackageManager =>
  (['pnpm', 'yarn', 'bun'] as const).find(name => lockfile?.startsWith(name)) ?? 'npm'

const PACKAGES = ['dependencies', 'devDependencies', 'optionalDependencies', 'peerDependencies', 'workspaces']
const INSTALL_SCRIPTS = ['preinstall', 'install', 'postinstall', 'prepare']

const hasPackages = (pack: Record<string, unknown>): boolean =>
  PACKAGES.some(field => Object.keys(pack[field] ?? {}).length)

const hasInstallScript = (pack: Record<string, unknown>): boolean =>
  INSTALL_SCRIPTS.some(script => script in textsIn(pack.scripts))

/** With comments and commas at the end, as people write these files. */
function recordIn(text: string | null): Record<string, unknown> | null {
  const value = text === null ? null : parse(text, [], { allowTrailingComma: true })
  return isObject(value) ? value : null
}

const textsIn = (value: unknown): Record<string, string> =>
  isObject(value)
    ? Object.fromEntries(
        Object.entries(value).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
      )
    : {}

/** A configuration without files of its own only points at the projects that have them, or at others like itself. */
async function projectsOf(config: string, text: (path: string) => Promise<string | null>): Promise<string[]> {
  const projects = new Set<string>()
  const pointers = new Set<string>()
  const look = async (path: string): Promise<void> => {
    const content = await text(path)
    if (content === null || pointers.has(path)) return
    const { references, files, include } = recordIn(content) ?? {}
    const named = [files, include].filter(Array.isArray)
    if (!named.length || named.some(({ length }) => length) || !Array.isArray(references)) {
      projects.add(path)
      return
    }
    pointers.add(path)
    for (const reference of references) {
      if (isObject(reference) && typeof reference.path === 'string') {
        await look(projectFile(posix.join(posix.dirname(path), reference.path)))
      }
    }
  }
  await look(config)
  return projects.size ? [...projects] : [config]
}

const projectFile = (path: string) => (path.endsWith('.json') ? path : posix.join(path, 'tsconfig.json'))

export function readProperties(text: string): Record<string, string> {
  const lines = text.split('\n').map(line => /^([^\s#!=:][^\s=:]*)\s*[=:]\s*(.*)$/.exec(line.trim()))
  return Object.fromEntries(lines.flatMap(found => (found ? [[found[1]!, found[2]!]] : [])))
}

// Finds out what kind of project a checkout holds, by the files at its root and in each of its packages. They come from others, so symbolic
// links that lead out of the checkout aren't followed.

import { readdir } from 'node:fs/promises'
import { basename, join, posix } from 'node:path'
import { parse } from 'jsonc-parser'
import { run } from '../../../core/process'
import { readInside } from '../../../git'
import { isObject } from '../../common/text'
import type { PackageManager, RepoFacts } from './records'
import { isInWorkspace, linkedIn, workspacesOf } from './workspaces'

/** "jest.config" may be "jest.config.ts", "jest.config.js" and so on. */
const inAnyScript = (name: string) =>
  ['ts', 'mts', 'cts', 'js', 'mjs', 'cjs'].map(extension => `${name}.${extension}`)

/** The names that a file of each kind may have. When there are several, the first one in the list counts. */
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
    ...inAnyScript('eslint.config'),
    ...['', '.js', '.cjs', '.json', '.yml', '.yaml'].map(end => `.eslintrc${end}`),
  ],
  biome: ['biome.json', 'biome.jsonc'],
  vitest: [...inAnyScript('vitest.config'), ...inAnyScript('vitest.workspace')],
  jest: [...inAnyScript('jest.config'), 'jest.config.json'],
  playwright: inAnyScript('playwright.config'),
  /** Shows that there is more code than that of the package.json. */
  otherCode: [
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
  make: ['GNUmakefile', 'makefile', 'Makefile'],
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

/** A package that belongs to the workspace of another one gets that one's package manager. `others` has those above it. */
function asMember(part: RepoFacts, others: readonly RepoFacts[]): RepoFacts {
  const { node, dir } = part
  const workspaceRoot = others.findLast(other => {
    const prefix = other.dir ? `${other.dir}/` : ''
    return dir.startsWith(prefix) && isInWorkspace(dir.slice(prefix.length), other.node?.workspaces ?? [])
  })
  if (!node || !workspaceRoot) return part
  return { ...part, node: { ...node, isMember: true, pm: workspaceRoot.node!.pm, lockfile: null } }
}

const GIT_MS = 30_000
/** Folders with installed packages, test data, templates and examples. They are no part of the product, and may be broken on purpose. */
const NO_PACKAGE =
  /(?:^|\/)(?:\.[^/]+|node_modules|venv|site-packages|vendor|testdata|(?:__)?fixtures?(?:__)?|templates?|examples?)\//

export const isExample = (path: string): boolean => NO_PACKAGE.test(path)

/** The folders below the root that are packages, each one after those above it. Git is asked, since it leaves out what it ignores. */
async function packagesIn(root: string): Promise<string[]> {
  const patterns = ['package.json', 'tsconfig.json', 'go.mod', ...NAMES.python, ...NAMES.docker].map(
    name => `*/${name}`,
  )
  const listArgs = ['ls-files', '-z', '--cached', '--others', '--exclude-standard', '--', ...patterns]
  const options = { cwd: root, timeoutMs: GIT_MS }
  const { code, stdout } = await run('git', ['-c', 'core.fsmonitor=false', ...listArgs], options)
  const paths = code === 0 ? stdout.split('\0').filter(path => path && !isExample(path)) : []
  return [...new Set(paths.map(path => posix.dirname(path)))].sort()
}

/** Reads a file of the package. Null: there is none. */
type ReadText = (path: string) => Promise<string | null>

/** The facts of the package in the folder `dir` of the checkout. "" is the repository itself. */
async function factsOf(checkoutRoot: string, dir = ''): Promise<RepoFacts> {
  const root = join(checkoutRoot, dir)
  const names = new Set(await readdir(root).catch(() => []))
  const first = (kind: keyof typeof NAMES) => NAMES[kind].find(name => names.has(name)) ?? null
  const readText: ReadText = path => readInside(checkoutRoot, posix.join(dir, path)).catch(() => null)

  const makefile = first('make')
  const [packageText, goModText, python, sonarSettings, pnpmSettings, makeText] = await Promise.all([
    readText('package.json'),
    names.has('go.mod') ? readText('go.mod') : null,
    first('python') ? pythonFacts(names, readText) : null,
    readText('sonar-project.properties'),
    readText('pnpm-workspace.yaml'),
    makefile && readText(makefile),
  ])
  const packageJson = recordIn(packageText)
  const packageName = typeof packageJson?.name === 'string' ? packageJson.name : ''
  return {
    root,
    dir,
    packages: [],
    node:
      packageJson &&
      nodeFacts(packageJson, { lockfile: first('lockfile'), pnpmSettings, names, isRoot: !dir }),
    python,
    goModule: /^module[ \t]+"?([^\s"]+)/m.exec(goModText ?? '')?.[1] ?? null,
    tsconfigs: names.has('tsconfig.json') ? await projectsOf('tsconfig.json', readText) : [],
    makeTest: recipeOf('test', makeText ?? ''),
    eslintConfig: first('eslint') ?? (packageJson?.eslintConfig ? 'package.json' : null),
    biomeConfig: first('biome'),
    vitestConfig: first('vitest'),
    jestConfig: first('jest'),
    playwrightConfig: first('playwright'),
    dockerfile: first('docker'),
    composeFile: first('compose'),
    sonarProperties: sonarSettings === null ? null : readProperties(sonarSettings),
    otherCodeFile: first('otherCode') ?? (packageJson?.workspaces ? 'package.json' : null),
    name: nameWithoutScope(packageName) || basename(root) || 'project',
  }
}

/** "@acme/shop" is "shop". */
export const nameWithoutScope = (packageName: string): string => packageName.replace(/^@[^/]*\//, '').trim()

interface PackageFolder {
  lockfile: string | null
  /** The text of pnpm-workspace.yaml. */
  pnpmSettings: string | null
  /** The names of all files and folders in it. */
  names: ReadonlySet<string>
  isRoot: boolean
}

function nodeFacts(
  packageJson: Record<string, unknown>,
  { lockfile, pnpmSettings, names, isRoot }: PackageFolder,
): RepoFacts['node'] {
  const dependencies = { ...textsIn(packageJson.dependencies), ...textsIn(packageJson.devDependencies) }
  return {
    pm: managerOf(lockfile),
    lockfile,
    isMember: false,
    workspaces: [...workspacesOf(packageJson, pnpmSettings), ...linkedIn(dependencies)],
    scripts: textsIn(packageJson.scripts),
    deps: new Set(Object.keys(dependencies)),
    isInstalled: names.has('node_modules'),
    // Where the root has no dependencies, the packages of its workspace may have some.
    hasInstallWork:
      hasDependencies(packageJson) || pnpmSettings !== null || (isRoot && hasInstallScript(packageJson)),
  }
}

async function pythonFacts(names: ReadonlySet<string>, readText: ReadText): Promise<RepoFacts['python']> {
  const hasOneOf = (files: readonly string[]) => files.some(name => names.has(name))
  const mypyFile = NAMES.mypy.find(name => names.has(name))
  const [pyproject, setupCfg, mypySettings] = await Promise.all([
    readText('pyproject.toml'),
    readText('setup.cfg'),
    mypyFile ? readText(mypyFile) : null,
  ])
  // Several tools have their settings in these two files.
  const sharedSettings = [pyproject, setupCfg].join('\n')
  return {
    hasRuff: hasOneOf(NAMES.ruff) || /^\[tool\.ruff\b/m.test(sharedSettings),
    mypyArgs: mypyArgsFor(mypySettings, sharedSettings),
    manager: pythonManagerOf(names),
  }
}

function pythonManagerOf(names: ReadonlySet<string>): 'uv' | 'poetry' | null {
  if (names.has('uv.lock')) return 'uv'
  return names.has('poetry.lock') ? 'poetry' : null
}

/** `ownSettings` is the text of mypy's own file, which goes before those that it shares with others. Null: there are no settings for it. */
function mypyArgsFor(ownSettings: string | null, sharedSettings: string): string[] | null {
  const [, afterHeading] = sharedSettings.split(/^\[(?:tool\.)?mypy\]$/m)
  const settings = ownSettings ?? afterHeading?.split(/^\[/m)[0] ?? null
  if (settings === null) return null
  const namesFiles = /^(?:files|packages|modules)\s*=/m.test(settings)
  return namesFiles ? [] : ['.']
}

const managerOf = (lockfile: string | null): PackageManager =>
  (['pnpm', 'yarn', 'bun'] as const).find(name => lockfile?.startsWith(name)) ?? 'npm'

/** Fields of a package.json that have an install bring something. */
const DEPENDENCY_FIELDS = [
  'dependencies',
  'devDependencies',
  'optionalDependencies',
  'peerDependencies',
  'workspaces',
]
/** Scripts that an install runs. */
const INSTALL_SCRIPTS = ['preinstall', 'install', 'postinstall', 'prepare']

const hasDependencies = (packageJson: Record<string, unknown>): boolean =>
  DEPENDENCY_FIELDS.some(field => Object.keys(packageJson[field] ?? {}).length)

const hasInstallScript = (packageJson: Record<string, unknown>): boolean =>
  INSTALL_SCRIPTS.some(script => script in textsIn(packageJson.scripts))

/** Reads JSON that may have comments and trailing commas, as people write these files. Null: it is no object. */
function recordIn(text: string | null): Record<string, unknown> | null {
  const value = text === null ? null : parse(text, [], { allowTrailingComma: true })
  return isObject(value) ? value : null
}

/** The commands of a target in a Makefile, one a line. Null: it has no such target. */
function recipeOf(target: string, makefile: string): string | null {
  const [, recipe] = new RegExp(`^${target}:(?!=).*\\n((?:\\t.*\\n?)*)`, 'm').exec(`${makefile}\n`) ?? []
  // "@" and "-" only say how make treats the line.
  return recipe?.replace(/^\t[@-]*/gm, '').trim() ?? null
}

/** The fields of an object that are texts. */
const textsIn = (value: unknown): Record<string, string> =>
  isObject(value)
    ? Object.fromEntries(
        Object.entries(value).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
      )
    : {}

/**
 * The TypeScript projects that a tsconfig.json stands for. One without files of its own only points at other projects, by its "references".
 * Those may do the same.
 */
async function projectsOf(
  config: string,
  readText: (path: string) => Promise<string | null>,
): Promise<string[]> {
  const projects = new Set<string>()
  /** Configurations that only point at others. Each is followed once. */
  const followed = new Set<string>()
  const follow = async (path: string): Promise<void> => {
    const text = await readText(path)
    if (text === null || followed.has(path)) return
    const { references, files, include } = recordIn(text) ?? {}
    const fileLists = [files, include].filter(Array.isArray)
    const hasNoFiles = fileLists.length > 0 && fileLists.every(list => !list.length)
    if (!hasNoFiles || !Array.isArray(references)) {
      projects.add(path)
      return
    }
    followed.add(path)
    for (const reference of references) {
      if (!isObject(reference) || typeof reference.path !== 'string') continue
      const target = posix.join(posix.dirname(path), reference.path)
      await follow(target.endsWith('.json') ? target : posix.join(target, 'tsconfig.json'))
    }
  }
  await follow(config)
  return projects.size ? [...projects] : [config]
}

/** Reads a Java properties file: "sonar.projectKey=shop" */
export function readProperties(text: string): Record<string, string> {
  const matches = text.split('\n').map(line => /^([^\s#!=:][^\s=:]*)\s*[=:]\s*(.*)$/.exec(line.trim()))
  return Object.fromEntries(matches.flatMap(match => (match ? [[match[1]!, match[2]!]] : [])))
}

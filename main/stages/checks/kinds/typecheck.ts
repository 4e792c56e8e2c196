// The check "Typecheck": runs the product's own script for it, and the compiler on those TypeScript projects that the script leaves out.

import { basename, extname, posix, resolve } from 'node:path'
import { plural } from '../../../../common/amounts'
import { CHECKS } from '../../../../common/checks'
import { MISSING_RULE } from '../../../../common/finding-rules'
import { someOf } from '../../../../common/texts'
import { readInside } from '../../../git'
import type { CheckContext, CheckDefinition } from '../definition'
import { finding } from '../findings/finding'
import { pathMapperFor } from '../findings/source'
import { configOf, singleFinding } from '../outcome'
import type { CheckConfig, CheckOutcome } from '../records'
import { localBin, versionOf } from '../repository/commands'
import { isExample } from '../repository/detect'
import type { RepoFacts } from '../repository/records'
import { listFiles, packageOf, TRACKED_AND_NEW, typeScriptFiles } from '../repository/sources'
import { inPackages } from './in-packages'
import type { Look } from './look'
import { mypy } from './python'
import { type CheckerRun, COMPILERS, COMPONENT_COMPILERS, withReports } from './reported'
import { endedByItself, failedRun, runScript } from './script'
import { type FoundTypeError, tscErrors } from './tsc-errors'
import { type CompilerRun, checkProjects, filesOfProjects } from './tsc-projects'

const TOOL = 'tsc'
/** The first that the product has counts. */
const TYPECHECK_SCRIPTS = ['typecheck', 'type-check', 'check-types', 'types:check', 'tsc']
/**
 * A script that only checks the types in components, as of Svelte: TypeScript's own compiler passes over those. It may have any name, so it
 * is recognised by its text.
 */
const COMPONENT_CHECK = /^(?:svelte-kit sync && )?(?:svelte-check|astro check)(?!.*--watch)[^&|;]*$/

export const typecheck: CheckDefinition = {
  key: 'typecheck',
  name: CHECKS.typecheck.name,
  toolId: 'lint_typecheck',
  tool: ({ node, python }) => (!node && python?.mypyArgs ? 'mypy' : TOOL),
  async run(context) {
    // Packages that are only in other languages aren't asked about the TypeScript files in them.
    const owners = context.repo.packages.filter(
      ({ node, tsconfigs, dockerfile }) => node || tsconfigs.length || dockerfile,
    )
    const files = (await typeScriptFiles(context)).map(path => ({ path, dir: packageOf(path, owners) }))
    const filesOf = ({ dir }: RepoFacts) => files.flatMap(file => (file.dir === dir ? file.path : []))
    const components = await typedComponents(context)
    const componentsOf = ({ dir }: RepoFacts) => components.filter(path => packageOf(path, owners) === dir)
    return inPackages(context, {
      hasTools: part => part.tsconfigs.length > 0 || scriptOf(part) !== null,
      look: partContext => look(partContext, filesOf, componentsOf(partContext.repo)),
      withoutTools: async partContext => (filesOf(partContext.repo).length ? noConfig(partContext) : null),
      noneHasTools: notTypeScript,
      languages: [mypy],
      emptyLabel: 'Not checked',
    })
  },
}

/** `filesOf` answers a package's own TypeScript files, and `components` are this package's, as far as they have types. */
async function look(
  context: CheckContext,
  filesOf: (part: RepoFacts) => string[],
  components: readonly string[],
): Promise<Look> {
  const { repo } = context
  const script = scriptOf(repo)
  // Vue's compiler does the same as TypeScript's, and reads components as well.
  const program = (await localBin(repo, 'vue-tsc')) ?? (await localBin(repo, 'tsc'))
  const tool = program ? basename(program, extname(program)) : TOOL
  const versionRequest = program ? versionOf(context, program) : null

  const scriptRun = script ? await checkByScript(context, script) : null
  // The projects that the script leaves out are checked without it, unless it has failed: then there is something to mend first.
  const doneByScript = scriptRun?.compiledIn(repo) ?? []
  const remaining = scriptRun?.hasFailed
    ? []
    : repo.tsconfigs.filter(project => !doneByScript.includes(project))
  const compilerRuns = program ? await checkProjects(context, program, remaining) : []
  const hasReadComponents = scriptRun?.hasReadComponents || (tool === 'vue-tsc' && compilerRuns.length > 0)
  const unreadComponents = hasReadComponents || scriptRun?.hasFailed ? [] : components
  // The usual script may leave them to another one.
  const componentScript = unreadComponents.length ? componentScriptOf(repo) : null
  const componentRun = componentScript !== null && (await checkByScript(context, componentScript))
  const runs = [scriptRun, componentRun, ...compilerRuns].filter(run => run !== null && run !== false)
  if (!runs.length) return { outcome: noCompiler(context) }

  const version = await versionRequest
  const config = configOf(context, version ? `${tool} ${version}` : tool, {
    version,
    command: runs.map(({ command }) => command).join(' && '),
    files: repo.tsconfigs,
    settings: scriptRun ? [{ label: 'Script', value: scriptRun.text }] : [],
  })
  if (scriptRun && !compilerRuns.length && !scriptRun.hasFailed && !scriptRun.hasCompiled) {
    return { outcome: noCompilerInScript(config, scriptRun.text), isEmpty: true }
  }

  // After a script nothing says which files were read. That is only needed to tell which other packages are covered.
  const hasOtherProjects = repo.packages.some(({ tsconfigs }) => tsconfigs.length)
  const listsFiles = program && hasOtherProjects && !compilerRuns.length
  const listedFiles = listsFiles ? await filesOfProjects(context, program) : []
  const seenFiles = new Set([...compilerRuns.flatMap(run => run.seenFiles), ...listedFiles])
  const ownFiles = compilerRuns.length ? filesOf(repo) : []
  return {
    outcome: await outcomeOf(context, {
      config,
      runs,
      rule: script ? `script.${script}` : TOOL,
      tool,
      ownFiles,
      unseenFiles: ownFiles.filter(file => !seenFiles.has(file)),
      unreadComponents: componentRun ? [] : unreadComponents,
    }),
    covers: part =>
      (part.tsconfigs.length > 0 && scriptRun?.compiledIn(part).length === part.tsconfigs.length) ||
      filesOf(part).every(file => seenFiles.has(file)),
  }
}

const scriptOf = (repo: RepoFacts): string | null =>
  TYPECHECK_SCRIPTS.find(name => repo.node?.scripts[name]) ?? componentScriptOf(repo)

function componentScriptOf({ node }: RepoFacts): string | null {
  const scripts = node?.scripts ?? {}
  return Object.keys(scripts).find(name => COMPONENT_CHECK.test(scripts[name]!)) ?? null
}

/** Components with types in them, by their paths in the repository. TypeScript's own compiler passes over all of them. */
async function typedComponents(context: CheckContext): Promise<string[]> {
  const listed = (await listFiles(context, ...TRACKED_AND_NEW, '--', '*.astro', '*.svelte', '*.vue')) ?? []
  const files = listed.filter(path => !isExample(path))
  const texts = await Promise.all(files.map(path => readInside(context.repo.root, path).catch(() => null)))
  return files.filter((path, index) => path.endsWith('.astro') || TYPED_SCRIPT.test(texts[index] ?? ''))
}

/** `<script setup lang="ts">` */
const TYPED_SCRIPT = /<script\b[^>]*\blang=["']?tsx?\b/

interface ScriptCompilerRun extends CompilerRun {
  /** The script's own text. */
  text: string
  /** Whether the script has really run a compiler. */
  hasCompiled: boolean
  /** Whether one of them reads components, too. */
  hasReadComponents: boolean
  /** The projects of a package that the script's compilers have checked without an error. */
  compiledIn(part: RepoFacts): string[]
}

/** Runs the script. The compilers that it starts report how they were called, which tells what projects they have checked. */
async function checkByScript(context: CheckContext, script: string): Promise<ScriptCompilerRun> {
  const ran = await withReports(context, env => runScript(context, script, TOOL, env))
  const { result, output, config } = ran
  const compilers = ran.reported.checkers.filter(
    ({ checker, code }) => code === 0 && COMPILERS.includes(checker),
  )
  const tests = await Promise.all(compilers.map(compiler => projectTestOf(compiler, context.repo.root)))
  return {
    command: config.command!,
    output,
    text: context.repo.node!.scripts[script]!,
    seenFiles: [],
    hasFailed: result.code !== 0,
    hasEnded: endedByItself(result),
    hasCompiled: compilers.length > 0,
    hasReadComponents: compilers.some(({ checker }) => [...COMPONENT_COMPILERS, 'vue-tsc'].includes(checker)),
    compiledIn: ({ dir, tsconfigs }) => {
      const folder = posix.relative(context.repo.dir, dir)
      return tsconfigs.filter(project => tests.some(hasCompiled => hasCompiled(folder, project)))
    },
  }
}

/**
 * Answers a function that tells whether a compiler has checked the project in that folder. Only with "--build", and with those that read
 * components, does it follow the references of a tsconfig.json that has no files of its own.
 */
async function projectTestOf(
  { checker, cwd, args }: CheckerRun,
  root: string,
): Promise<(dir: string, project: string) => boolean> {
  const pathIn = await pathMapperFor(root)
  const isBuild = args.some(arg => arg === '-b' || arg === '--build')
  const namedProjects = isBuild
    ? args.filter(arg => !arg.startsWith('-'))
    : args.filter((_, index) => /^(?:-p|--project)$/.test(args[index - 1] ?? ''))
  const configs = (namedProjects.length ? namedProjects : ['.']).map(name => {
    const path = pathIn(resolve(cwd, name)) ?? ''
    return path.endsWith('.json') ? path : posix.join(path, 'tsconfig.json')
  })
  const followsReferences = isBuild || COMPONENT_COMPILERS.includes(checker)
  return (dir, project) =>
    configs.includes(posix.join(dir, project)) ||
    (followsReferences && configs.includes(posix.join(dir, 'tsconfig.json')))
}

interface CheckedProjects {
  config: CheckConfig
  runs: readonly CompilerRun[]
  /** The rule of findings that aren't the compiler's own errors. */
  rule: string
  tool: string
  /** The package's own TypeScript files. */
  ownFiles: readonly string[]
  /** Files out of `ownFiles` that the compiler hasn't read. */
  unseenFiles: readonly string[]
  /** Components with types that nothing has read. */
  unreadComponents: readonly string[]
}

async function outcomeOf(
  { repo }: CheckContext,
  { config, runs, rule, tool, ownFiles, unseenFiles, unreadComponents }: CheckedProjects,
): Promise<CheckOutcome> {
  const pathIn = await pathMapperFor(repo.root)
  const results = runs.map(run => ({
    ...run,
    errors: tscErrors(run.output).map(error => ({ ...error, file: pathIn(error.file) })),
  }))
  const errors = withoutRepeated(results.flatMap(run => run.errors))
  const brokenRuns = results.filter(
    run => !run.hasEnded || run.fileCount === null || (run.hasFailed && !run.errors.length),
  )
  const hasReadNothing =
    results.every(({ fileCount }) => fileCount === 0) ||
    (ownFiles.length > 0 && unseenFiles.length === ownFiles.length)
  const isUnchecked = !brokenRuns.length && !errors.length && hasReadNothing

  const findings = [
    ...errors.map(({ file, line, code, message, more }) =>
      finding({
        severity: 'high',
        title: message,
        file,
        line,
        rule: code,
        fixHint: more.join('\n'),
      }),
    ),
    ...brokenRuns.map(({ output }) =>
      failedRun('The typecheck failed', rule, output, 'tsc exited with an error the log explains.'),
    ),
    ...(isUnchecked ? [noFiles()] : []),
    ...(unreadComponents.length ? [notRead(unreadComponents)] : []),
  ]
  const isIncomplete = isUnchecked || unreadComponents.length > 0

  const projectCount = repo.tsconfigs.length
  const errorFiles = new Set(errors.map(({ file }) => file)).size
  const noErrors = projectCount > 1 ? `No type errors (${projectCount} projects)` : 'No type errors'
  const cleanStatus = isIncomplete ? 'needs_review' : 'passed'
  return {
    hasLooked: !brokenRuns.length && !isIncomplete,
    status: errors.length || brokenRuns.length ? 'failed' : cleanStatus,
    summary: errors.length
      ? `${plural(errors.length, 'type error')} in ${plural(errorFiles, 'file')}`
      : (findings[0]?.title ?? noErrors),
    tool,
    findings,
    noun: 'type errors',
    output: {
      stats: [
        // A package may have none itself, and a script that knows where they are.
        ...(projectCount ? [{ label: 'Projects', value: repo.tsconfigs.join(', '), tone: null }] : []),
        { label: 'Type errors', value: String(errors.length), tone: errors.length ? 'danger' : null },
        ...(unseenFiles.length && !isUnchecked
          ? [{ label: 'In no project', value: someOf(unseenFiles), tone: null }]
          : []),
      ],
    },
    config,
  }
}

/**
 * Each error once: a project that is built together with others prints theirs, too, and a script may run two compilers, which word the place
 * in their own ways.
 */
function withoutRepeated<Found extends Pick<FoundTypeError, 'line' | 'message'> & { file: string | null }>(
  errors: readonly Found[],
): Found[] {
  const byPlace = new Map<string, Found>()
  for (const error of errors) {
    const place = JSON.stringify([error.file, error.line, error.message])
    if (!byPlace.has(place)) byPlace.set(place, error)
  }
  return [...byPlace.values()]
}

const noFiles = () =>
  finding({
    severity: 'medium',
    title: 'TypeScript looks at no file of the product',
    rule: `${MISSING_RULE}.typescript`,
    fixHint: 'See “files”, “include” and “references” in tsconfig.json.',
  })

/** The title has no number of them: whoever dismisses this needn't do so again for each new component. */
const notRead = (components: readonly string[]) =>
  finding({
    severity: 'medium',
    title: `The types in ${[...new Set(components.map(extname))].join(' and ')} files aren’t checked`,
    rule: `${MISSING_RULE}.typescript`,
    fixHint: `TypeScript’s own compiler passes over them: ${someOf(components)}. Fix adds a script that checks them (astro check, svelte-check or vue-tsc).`,
  })

/** The script has ended well, but no compiler has reported. */
const noCompilerInScript = (config: CheckConfig, script: string): CheckOutcome => ({
  tool: TOOL,
  config,
  ...singleFinding(
    finding({
      severity: 'medium',
      title: 'Nothing shows that types were checked',
      rule: `${MISSING_RULE}.typescript`,
      fixHint: `The script (“${script}”) ended well, but it calls no compiler that Plovin knows. Fix has it check the types. If it does, dismiss this: that counts for later runs, too.`,
    }),
  ),
})

/** For a package with TypeScript files that no configuration covers. */
const noConfig = (context: CheckContext): CheckOutcome => ({
  ...notTypeScript(context),
  hasLooked: false,
  status: 'needs_review',
  summary: 'No tsconfig.json at the root of the repository',
  findings: [
    finding({
      severity: 'medium',
      title: 'The TypeScript code isn’t checked',
      rule: `${MISSING_RULE}.typescript`,
      fixHint:
        'The repository has TypeScript files, but no tsconfig.json at its root and no "typecheck" script. Fix adds one that covers them.',
    }),
  ],
})

const notTypeScript = (context: CheckContext): CheckOutcome => ({
  hasLooked: true,
  status: 'passed',
  summary: 'Not a TypeScript project — nothing to typecheck',
  sub: 'not TypeScript',
  tool: TOOL,
  findings: [],
  config: configOf(context, TOOL, { settings: [{ label: 'Looked for', value: 'tsconfig.json' }] }),
})

const noCompiler = (context: CheckContext): CheckOutcome => ({
  ...singleFinding(
    finding({
      severity: 'medium',
      title: 'TypeScript isn’t installed in the project',
      rule: `${MISSING_RULE}.typescript`,
      fixHint:
        'The repository has a tsconfig.json but no `typescript` dev dependency (or node_modules is missing). Add it so the code can be typechecked.',
    }),
    'failed',
  ),
  tool: TOOL,
  config: configOf(context, TOOL, { files: context.repo.tsconfigs }),
})

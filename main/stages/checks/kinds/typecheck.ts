// What the compiler says of the project's own TypeScript projects.

import { basename, extname, posix, resolve } from 'node:path'
import { plural } from '../../../../common/amounts'
import { CHECKS } from '../../../../common/checks'
import { MISSING_RULE } from '../../../../common/finding-rules'
import { someOf } from '../../../../common/texts'
import type { CheckContext, CheckDefinition } from '../definition'
import { finding } from '../findings/finding'
import { pathMapperFor } from '../findings/source'
import { distinct } from '../findings/words'
import { configOf, singleFinding } from '../outcome'
import type { CheckConfig, CheckOutcome } from '../records'
import { localBin, versionOf } from '../repository/commands'
import type { RepoFacts } from '../repository/records'
import { packageOf, typeScriptFiles } from '../repository/sources'
import { inPackages } from './in-packages'
import { mypy } from './languages'
import type { Look } from './look'
import { type CheckerRun, COMPILERS, COMPONENT_COMPILERS, withReports } from './reported'
import { endedByItself, failedRun, runScript } from './script'
import { tscErrors } from './tsc-errors'
import { type CompilerRun, checkProjects, filesOfProjects } from './tsc-projects'

const TOOL = 'tsc'
/** The first that the product has counts. */
const TYPECHECK_SCRIPTS = ['typecheck', 'type-check', 'check-types', 'types:check', 'tsc']
/** These read components, which TypeScript passes over. The script may have any name, so it may do nothing else. */
const COMPONENT_CHECK = /^(?:svelte-kit sync && )?(?:svelte-check|astro check)(?!.*--watch)[^&|;]*$/

export const typecheck: CheckDefinition = {
  key: 'typecheck',
  name: CHECKS.typecheck.name,
  toolId: 'lint_typecheck',
  tool: ({ node, python }) => (!node && python?.mypyArgs ? 'mypy' : TOOL),
  async run(context) {
    // Those of other languages alone have nothing to say of them.
    const owners = context.repo.packages.filter(
      ({ node, tsconfigs, dockerfile }) => node || tsconfigs.length || dockerfile,
    )
    const files = (await typeScriptFiles(context)).map(path => ({ path, dir: packageOf(path, owners) }))
    const filesOf = ({ dir }: RepoFacts) => files.flatMap(file => (file.dir === dir ? file.path : []))
    return inPackages(context, {
      hasTools: part => part.tsconfigs.length > 0 || scriptOf(part) !== null,
      look: own => look(own, filesOf),
      withoutTools: async own => (filesOf(own.repo).length ? noConfig(own) : null),
      noneHasTools: notTypeScript,
      languages: [mypy],
      emptyLabel: 'Not checked',
    })
  },
}

async function look(context: CheckContext, filesOf: (part: RepoFacts) => string[]): Promise<Look> {
  const { repo } = context
  const script = scriptOf(repo)
  // Vue's own is the same, and reads components as well.
  const program = (await localBin(repo, 'vue-tsc')) ?? (await localBin(repo, 'tsc'))
  const tool = program ? basename(program, extname(program)) : TOOL
  const version = program ? versionOf(context, program) : null
  const first = script ? await checkByScript(context, script) : null
  const compiled = first?.compiledIn(repo) ?? []
  const left = first?.hasFailed ? [] : repo.tsconfigs.filter(project => !compiled.includes(project))
  const own = program ? await checkProjects(context, program, left) : []
  const runs = [...(first ? [first] : []), ...own]
  if (!runs.length) return { outcome: noCompiler(context) }
  const known = await version
  const config = configOf(context, known ? `${tool} ${known}` : tool, {
    version: known,
    command: runs.map(({ command }) => command).join(' && '),
    files: repo.tsconfigs,
    settings: first ? [{ label: 'Script', value: first.text }] : [],
  })
  if (!own.length && !first?.hasFailed && !first?.hasCompiled) {
    return { outcome: noSign(config, first!.text), isEmpty: true }
  }
  const hasOthers = repo.packages.some(({ tsconfigs }) => tsconfigs.length)
  const listed = program && hasOthers && !own.length ? await filesOfProjects(context, program) : []
  const seen = new Set([...own.flatMap(run => run.seenFiles), ...listed])
  const files = own.length ? filesOf(repo) : []
  const unseen = files.filter(file => !seen.has(file))
  return {
    outcome: await outcomeOf(context, {
      config,
      runs,
      rule: script ? `script.${script}` : TOOL,
      tool,
      files,
      unseen,
    }),
    covers: part =>
      (part.tsconfigs.length > 0 && first?.compiledIn(part).length === part.tsconfigs.length) ||
      filesOf(part).every(file => seen.has(file)),
  }
}

const scriptOf = ({ node }: RepoFacts): string | null => {
  const scripts = node?.scripts ?? {}
  return (
    TYPECHECK_SCRIPTS.find(name => scripts[name]) ??
    Object.keys(scripts).find(name => COMPONENT_CHECK.test(scripts[name]!)) ??
    null
  )
}

interface ByScript extends CompilerRun {
  text: string
  hasCompiled: boolean
  /** The projects of a package in which its compilers have found nothing. */
  compiledIn(part: RepoFacts): string[]
}

async function checkByScript(context: CheckContext, script: string): Promise<ByScript> {
  const {
    result,
    output,
    config,
    reported: told,
  } = await withReports(context, env => runScript(context, script, TOOL, env))
  const runs = told.checkers.filter(({ checker, code }) => code === 0 && COMPILERS.includes(checker))
  const compiled = await Promise.all(runs.map(run => compiledBy(run, context.repo.root)))
  return {
    command: config.command!,
    output,
    text: context.repo.node!.scripts[script]!,
    seenFiles: [],
    hasFailed: result.code !== 0,
    hasEnded: endedByItself(result),
    hasCompiled: runs.length > 0,
    compiledIn: ({ dir, tsconfigs }) => {
      const below = posix.relative(context.repo.dir, dir)
      return tsconfigs.filter(project => compiled.some(has => has(below, project)))
    },
  }
}

/** A compiler that isn't told to build doesn't follow the references of a configuration that has nothing else. */
async function compiledBy(
  { checker, cwd, args }: CheckerRun,
  root: string,
): Promise<(dir: string, project: string) => boolean> {
  const pathIn = await pathMapperFor(root)
  const isBuild = args.some(arg => arg === '-b' || arg === '--build')
  const named = isBuild
    ? args.filter(arg => !arg.startsWith('-'))
    : args.filter((_, at) => /^(?:-p|--project)$/.test(args[at - 1] ?? ''))
  const files = (named.length ? named : ['.']).map(name => {
    const path = pathIn(resolve(cwd, name)) ?? ''
    return path.endsWith('.json') ? path : posix.join(path, 'tsconfig.json')
  })
  return (dir, project) =>
    files.includes(posix.join(dir, project)) ||
    ((isBuild || COMPONENT_COMPILERS.includes(checker)) && files.includes(posix.join(dir, 'tsconfig.json')))
}

interface Checked {
  config: CheckConfig
  runs: readonly CompilerRun[]
  rule: string
  tool: string
  /** The package's own files, and those of them that the compiler hasn't read. */
  files: readonly string[]
  unseen: readonly string[]
}

async function outcomeOf(
  { repo }: CheckContext,
  { config, runs, rule, tool, files: own, unseen: left }: Checked,
): Promise<CheckOutcome> {
  const pathIn = await pathMapperFor(repo.root)
  const results = runs.map(run => ({ ...run, errors: tscErrors(run.output) }))
  // A project that is built with others tells of their errors, too.
  const errors = distinct(results.flatMap(run => run.errors))
  const broken = results.filter(
    run => !run.hasEnded || run.fileCount === null || (run.hasFailed && !run.errors.length),
  )
  const isClean = !broken.length && !errors.length
  const unseen =
    isClean &&
    (results.every(({ fileCount: files }) => files === 0) || (own.length > 0 && left.length === own.length))
  const findings = [
    ...errors.map(({ file, line, code, message, more }) =>
      finding({
        severity: 'high',
        title: message,
        file: pathIn(file),
        line,
        rule: code,
        fixHint: more.join('\n'),
      }),
    ),
    ...broken.map(({ output }) =>
      failedRun('The typecheck failed', rule, output, 'tsc exited with an error the log explains.'),
    ),
    ...(unseen ? [noFiles()] : []),
  ]
  const files = new Set(errors.map(({ file }) => file)).size
  const projects = repo.tsconfigs.length
  return {
    hasLooked: !broken.length && !unseen,
    status: unseen ? 'needs_review' : findings.length ? 'failed' : 'passed',
    summary: errors.length
      ? `${plural(errors.length, 'type error')} in ${plural(files, 'file')}`
      : (findings[0]?.title ?? `No type errors${projects > 1 ? ` (${projects} projects)` : ''}`),
    tool,
    findings,
    noun: 'type errors',
    output: {
      stats: [
        // Without one at the root, the script knows where they are.
        ...(projects ? [{ label: 'Projects', value: repo.tsconfigs.join(', '), tone: null }] : []),
        { label: 'Type errors', value: String(errors.length), tone: errors.length ? 'danger' : null },
        ...(left.length && !unseen ? [{ label: 'In no project', value: someOf(left), tone: null }] : []),
      ],
    },
    config,
  }
}

const noFiles = () =>
  finding({
    severity: 'medium',
    title: 'TypeScript looks at no file of the product',
    rule: `${MISSING_RULE}.typescript`,
    fixHint: 'See “files”, “include” and “references” in tsconfig.json.',
  })

const noSign = (config: CheckConfig, script: string): CheckOutcome => ({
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

/** Each part of the repository may have a configuration of its own, which nobody would follow from here. */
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

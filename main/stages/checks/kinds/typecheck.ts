// What the compiler says of the project's own TypeScript projects.

import { CHECK_NAME } from '../../build'
import { plural } from '../../common/text'
import { finding } from '../findings/finding'
import { MISSING_RULE } from '../findings/rules'
import { pathsIn } from '../findings/source'
import { configOf, emptyOutput } from '../outcome'
import type { CheckConfig, CheckContext, CheckDefinition, CheckOutcome } from '../records'
import { localBin, versionOf } from '../repository/commands'
import type { RepoFacts } from '../repository/records'
import { typeScriptFiles } from '../repository/sources'
import { endedByItself, failedRun, runScript } from './script'
import { tscErrors } from './tsc-errors'
import { type CompilerRun, checkProjects } from './tsc-projects'

const TOOL = 'tsc'
/** The first that the product has counts. */
const TYPECHECK_SCRIPTS = ['typecheck', 'type-check', 'check-types', 'types:check', 'tsc']
/** These read components, which TypeScript passes over. The script may have any name, so it may do nothing else. */
const COMPONENT_CHECK = /^(?:svelte-kit sync && )?(?:svelte-check|astro check)(?!.*--watch)[^&|;]*$/

export const typecheck: CheckDefinition = {
  key: 'typecheck',
  name: CHECK_NAME.typecheck,
  toolId: 'lint_typecheck',
  tool: () => TOOL,
  async run(context) {
    const { repo } = context
    const script = scriptOf(repo)
    if (!repo.tsconfigs.length && !script)
      return (await typeScriptFiles(context)).length ? noConfig(context) : notTypeScript(context)
    // Vue's own is the same, and reads components as well.
    const program = (await localBin(repo, 'vue-tsc')) ?? (await localBin(repo, 'tsc'))
    const version = program ? versionOf(context, program) : null
    const runs = script
      ? [await checkByScript(context, script)]
      : program
        ? await checkProjects(context, program)
        : null
    if (!runs) return noCompiler(context)
    const known = await version
    const config = configOf(context, known ? `${TOOL} ${known}` : TOOL, {
      version: known,
      command: runs.map(({ command }) => command).join(' && '),
      files: repo.tsconfigs,
      settings: script ? [{ label: 'Script', value: repo.node!.scripts[script]! }] : [],
    })
    return outcomeOf(context, config, runs, script ? `script.${script}` : TOOL)
  },
}

/** A bare `tsc` doesn't follow the references of a configuration that has nothing else, and needs one at the root. */
const BARE =
  /^(?:npx )?tsc(?: (?:--(?:noEmit|pretty|skipLibCheck|incremental)(?: (?:true|false))?|(?:-p|--project) (?:\.\/?|(?:\.\/)?tsconfig\.json)))*$/

function scriptOf({ node, tsconfigs }: RepoFacts): string | null {
  const scripts = node?.scripts ?? {}
  const script =
    TYPECHECK_SCRIPTS.find(name => scripts[name]) ??
    Object.keys(scripts).find(name => COMPONENT_CHECK.test(scripts[name]!))
  const looksAtNothing = tsconfigs[0] !== 'tsconfig.json' && script && BARE.test(scripts[script]!.trim())
  return script && !looksAtNothing ? script : null
}

async function checkByScript(context: CheckContext, script: string): Promise<CompilerRun> {
  const { result, output, config } = await runScript(context, script, TOOL)
  return { command: config.command!, output, failed: result.code !== 0, ended: endedByItself(result) }
}

async function outcomeOf(
  { repo }: CheckContext,
  config: CheckConfig,
  runs: readonly CompilerRun[],
  rule: string,
): Promise<CheckOutcome> {
  const pathIn = await pathsIn(repo.root)
  const results = runs.map(run => ({ ...run, errors: tscErrors(run.output) }))
  // A project that is built with others tells of their errors, too.
  const errors = [
    ...new Map(results.flatMap(run => run.errors).map(each => [JSON.stringify(each), each])).values(),
  ]
  const broken = results.filter(run => !run.ended || run.files === null || (run.failed && !run.errors.length))
  const unseen = results.every(({ files }) => files === 0) && !broken.length
  const findings = [
    ...errors.map(({ file, line, code, message, more }) =>
      finding({
        ...{ severity: 'high', title: message, file: pathIn(file), line, rule: code },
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
    looked: !broken.length && !unseen,
    status: unseen ? 'needs_review' : findings.length ? 'failed' : 'passed',
    summary: errors.length
      ? `${plural(errors.length, 'type error')} in ${plural(files, 'file')}`
      : (findings[0]?.title ?? `No type errors${projects > 1 ? ` (${projects} projects)` : ''}`),
    sub: findings.length ? plural(findings.length, 'finding') : null,
    tool: TOOL,
    findings,
    what: 'type errors',
    output: {
      ...emptyOutput(),
      stats: [
        // Without one at the root, the script knows where they are.
        ...(projects ? [{ label: 'Projects', value: repo.tsconfigs.join(', '), tone: null }] : []),
        { label: 'Type errors', value: String(errors.length), tone: errors.length ? 'danger' : null },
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

/** Each part of the repository may have a configuration of its own, which nobody would follow from here. */
const noConfig = (context: CheckContext): CheckOutcome => ({
  ...notTypeScript(context),
  looked: false,
  status: 'needs_review',
  summary: 'No tsconfig.json at the root of the repository',
  sub: '1 finding',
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
  looked: true,
  status: 'passed',
  summary: 'Not a TypeScript project — nothing to typecheck',
  sub: 'not TypeScript',
  tool: TOOL,
  findings: [],
  output: emptyOutput(),
  config: configOf(context, TOOL, { settings: [{ label: 'Looked for', value: 'tsconfig.json' }] }),
})

const noCompiler = (context: CheckContext): CheckOutcome => ({
  looked: false,
  status: 'failed',
  summary: 'TypeScript isn’t installed in the project',
  sub: '1 finding',
  tool: TOOL,
  findings: [
    finding({
      severity: 'medium',
      title: 'TypeScript isn’t installed in the project',
      rule: `${MISSING_RULE}.typescript`,
      fixHint:
        'The repository has a tsconfig.json but no `typescript` dev dependency (or node_modules is missing). Add it so the code can be typechecked.',
    }),
  ],
  output: emptyOutput(),
  config: configOf(context, TOOL, { files: context.repo.tsconfigs }),
})

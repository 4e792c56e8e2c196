/** What the tools of a template's stage will do there, and which it won't use. Whether they are connected doesn't matter. */
import { type DeployRoute, deployRouteOf } from '../../../../common/deployments'
import { type KindsThatMake, makes } from '../../../../common/stage-kinds'
import type { StageKind, TemplateStage } from '../../../../main/session/records'

/**
 * `warn` marks a listed tool that stays unused, or one that the stage needs but lacks.
 */
interface ToolNote {
  text: string
  tone: 'info' | 'warn'
}

const info = (text: string): ToolNote => ({ text, tone: 'info' })
const warn = (text: string): ToolNote => ({ text, tone: 'warn' })

/** A note that always applies, or notes for when the stage has a certain tool and for when it lacks it. */
type Rule = ToolNote | { tool: string; listed?: ToolNote; missing?: ToolNote }

/**
 * Gives one note in either case, unlike `ifListed`, which stays silent when the tool is absent.
 */
const withOrWithout = (tool: string, listed: ToolNote, missing: ToolNote): Rule => ({ tool, listed, missing })
const ifListed = (tool: string, listed: ToolNote): Rule => ({ tool, listed })

/**
 * Shared by `SMOKE_TEST` and the Docker route of a test deployment, which words its Playwright
 * note differently but falls back to the same text.
 */
const HTTP_CHECKS_ONLY = info('The smoke test makes HTTP checks only (add Playwright to render the page).')
const SMOKE_TEST = withOrWithout(
  'playwright',
  info('Playwright opens the home page in the smoke test.'),
  HTTP_CHECKS_ONLY,
)
/**
 * Belongs in the lists for GitHub Actions alone: on the other routes the text would be untrue.
 */
const ACTIONS_WINS = ifListed('vercel', warn('Vercel isn’t used: GitHub Actions on the stage wins.'))
/** `route` is what the deployment is made with in place of Docker. */
const proxyUnused = (route: string) =>
  ifListed('nginx_proxy_manager', warn(`Nginx Proxy Manager isn’t used on the ${route} route.`))

/**
 * Looked up by kind, then by route; the order within a list is the order on screen. `Partial` lets
 * other kinds come out as undefined, while the `satisfies` at the end makes the compiler demand an
 * entry for every kind that makes a deployment. A production release with Docker has no smoke test
 * rule, and a test expects that.
 */
const DEPLOYMENT: Partial<Record<StageKind, Record<DeployRoute, Rule[]>>> = {
  deploy_test: {
    github_actions: [
      info(
        'Deploys with GitHub Actions: Plovin runs (or waits for) the repository’s workflow on this commit.',
      ),
      withOrWithout(
        'cloudflare',
        info('Cloudflare points the test address at the URL the workflow published (a CNAME).'),
        info(
          'Without Cloudflare, the test address’s DNS is yours — or the workflow’s GitHub Deployment URL is the test URL.',
        ),
      ),
      SMOKE_TEST,
      ACTIONS_WINS,
      ifListed(
        'docker',
        warn('Docker isn’t used: with GitHub Actions on the stage, the workflow deploys it.'),
      ),
      proxyUnused('GitHub Actions'),
    ],
    vercel: [
      info('Deploys on Vercel: Plovin uploads the commit and Vercel builds a preview deployment.'),
      withOrWithout(
        'cloudflare',
        info('Cloudflare points the test address at Vercel (a CNAME).'),
        info(
          'Without Cloudflare, the test address’s DNS is yours to point at Vercel (or the Vercel URL is the test URL).',
        ),
      ),
      SMOKE_TEST,
      ifListed('docker', warn('Docker isn’t used: with Vercel on the stage, Vercel builds and hosts it.')),
      proxyUnused('Vercel'),
    ],
    docker: [
      withOrWithout(
        'docker',
        info(
          'Deploys a container on the remote Docker host (Integrations → Docker). Add Vercel or GitHub Actions to deploy there instead.',
        ),
        warn(
          'Without Vercel or GitHub Actions this stage deploys with Docker: add Docker so its connection is checked before each deploy.',
        ),
      ),
      withOrWithout(
        'nginx_proxy_manager',
        info('Nginx Proxy Manager routes the test address to the container.'),
        warn(
          'The Docker route still configures Nginx Proxy Manager for the test address: add it to the stage.',
        ),
      ),
      withOrWithout(
        'cloudflare',
        info('Cloudflare creates the test address’s DNS record.'),
        info('Without Cloudflare, the test address’s DNS record must already exist.'),
      ),
      withOrWithout(
        'playwright',
        info('Playwright renders the home page in the smoke test (when installed).'),
        HTTP_CHECKS_ONLY,
      ),
    ],
  },
  deploy_production: {
    github_actions: [
      info(
        'Releases with GitHub Actions: the commit that passed the test environment runs the production workflow, and the production name points at the URL it published once it answers.',
      ),
      withOrWithout(
        'cloudflare',
        info('Cloudflare points the production name at the URL the workflow published (a CNAME).'),
        info('Without Cloudflare, the production name’s DNS is yours to point at that URL.'),
      ),
      SMOKE_TEST,
      ACTIONS_WINS,
      ifListed(
        'docker',
        warn('Docker isn’t used: with GitHub Actions on the stage, the workflow deploys the release.'),
      ),
      proxyUnused('GitHub Actions'),
    ],
    vercel: [
      info(
        'Releases on Vercel: the commit that passed the test environment builds as a production deployment, and the production name moves to it once it answers.',
      ),
      withOrWithout(
        'cloudflare',
        info('Cloudflare points the production name at Vercel (a CNAME).'),
        info('Without Cloudflare, the production name’s DNS is yours to point at Vercel.'),
      ),
      SMOKE_TEST,
      ifListed(
        'docker',
        warn('Docker isn’t used: with Vercel on the stage, Vercel builds and hosts the release.'),
      ),
      proxyUnused('Vercel'),
    ],
    docker: [
      withOrWithout(
        'docker',
        info(
          'Releases the tested image on the remote Docker host (Integrations → Docker), next to the live container. Add Vercel or GitHub Actions to release there instead.',
        ),
        warn(
          'Without Vercel or GitHub Actions this stage releases with Docker: add Docker so its connection is checked before each release.',
        ),
      ),
      withOrWithout(
        'nginx_proxy_manager',
        info('Nginx Proxy Manager switches the production name to the new container once it’s healthy.'),
        warn(
          'The Docker route still switches the production name with Nginx Proxy Manager: add it to the stage.',
        ),
      ),
      withOrWithout(
        'cloudflare',
        info('Cloudflare points the production name at the proxy.'),
        info('Without Cloudflare, the production name’s DNS record must already exist.'),
      ),
    ],
  },
} satisfies Record<KindsThatMake<'deployment'>, unknown>

/**
 * Playwright has no rule here because the first note names its tests whether or not it is listed.
 * The two scanners get a warning when listed, since this mode skips them.
 */
const QUICK_TESTS: Rule[] = [
  info('Quick checks: lint, typecheck and the Playwright UI tests.'),
  ifListed('semgrep', warn('Semgrep isn’t run in quick mode.')),
  ifListed('sonarqube', warn('SonarQube isn’t run in quick mode.')),
]
/**
 * Used for a testing stage in any mode but `quick`, so also when the mode is null or absent.
 */
const ALL_TESTS: Rule[] = [
  info('Always: lint, typecheck, unit tests, build and an LLM review.'),
  ifListed('semgrep', info('Semgrep adds a security scan.')),
  ifListed('sonarqube', info('SonarQube adds its quality gate.')),
  ifListed('playwright', info('Playwright adds the UI tests.')),
]

/**
 * Has no counterpart for a missing vault, so a stage without Obsidian says nothing about it.
 */
const READS_VAULT = ifListed('obsidian', info('The agent reads your Obsidian vault (read-only).'))
const CHATGPT_DRAWS = ifListed(
  'chatgpt',
  info(
    'ChatGPT draws the logo directions while it’s connected (else the agent writes them and the Plovin Platform draws).',
  ),
)
/**
 * The second note stands for a stage without Claude Code, not for one with OpenCode. It holds true
 * only because `rulesFor` adds this rule when at least one of the two is listed. With both listed,
 * Claude Code's note is the one shown.
 */
const RUNS_AGENT = withOrWithout(
  'claude_code',
  info(
    'Claude Code runs this stage’s agent (OpenCode on Plovin Platform models while it isn’t connected, or Claude Code itself with those models if OpenCode isn’t installed).',
  ),
  info('OpenCode runs this stage’s agent.'),
)

/**
 * Collects the rules in the order in which their notes will appear, so moving a push moves a note.
 * A `features` stage with `['opencode', 'obsidian']` gets the vault rule and then the agent rule,
 * whatever the order of its tools.
 */
function rulesFor({ kind, mode, tools }: Pick<TemplateStage, 'kind' | 'mode' | 'tools'>): Rule[] {
  // The route is worked out for every kind but matters just for those in `DEPLOYMENT`; the others
  // start with an empty list. An empty tool list leads to Docker. The spread makes a copy, because
  // pushing into the table's own array would leave the added rules there for later calls.
  const rules = [...(DEPLOYMENT[kind]?.[deployRouteOf(tools)] ?? [])]
  if (kind === 'testing') rules.push(...(mode === 'quick' ? QUICK_TESTS : ALL_TESTS))
  if (kind === 'visual_identity') rules.push(CHATGPT_DRAWS)
  if (kind === 'premise' || kind === 'features') rules.push(READS_VAULT)
  const hasCodingAgent = tools.includes('claude_code') || tools.includes('opencode')
  // Deployment stages get no agent note even if they list a coding agent: a production release
  // with `claude_code` ends with its Cloudflare note.
  if (!makes(kind, 'deployment') && hasCodingAgent) rules.push(RUNS_AGENT)
  return rules
}

/**
 * Turns each rule into one note or none, keeping the order. `deploy_test` without tools takes the
 * Docker route, whose four rules all use their `missing` side: two warnings, for Docker and the
 * proxy, then two infos, for DNS and the smoke test.
 */
export const stageToolNotes = (stage: Pick<TemplateStage, 'kind' | 'mode' | 'tools'>): ToolNote[] =>
  rulesFor(stage).flatMap(rule => {
    // Only a plain note has `text`; the conditional rules keep theirs inside `listed` and
    // `missing`. This check also narrows the type for the line below.
    if ('text' in rule) return [rule]
    // A side that the rule leaves out is undefined, and the empty array makes `flatMap` drop it.
    // Without that, undefined would end up among the notes and break the list that draws them.
    return (stage.tools.includes(rule.tool) ? rule.listed : rule.missing) ?? []
  })

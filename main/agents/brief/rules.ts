// The rules that code has to keep so that the pipeline can test and deploy it by itself.

import { type BriefFacts, dockerfileOf } from './facts'

/**
 * Stands in the hosted and the container list alike, so both ask the same of the smoke paths that
 * render.ts names.
 */
const SMOKE_RULE =
  'Answer the smoke paths without authentication (2xx, or a redirect to a public login page); a /health route that answers 200 without touching other services helps.'

/**
 * These need no facts of the project, so they are a plain list. The numbers are added by
 * rulesSection: write a rule here without one.
 */
const HOSTED_RULES = [
  'A build Vercel runs as is: package.json has a "build" script that works on a clean install (the lockfile committed), and the framework’s standard output (Next.js, Vite, Astro… — no custom server to keep running).',
  'Read configuration from the environment: every variable the code reads is in .env.example with a short comment and a safe example value (never a real secret). Values a frontend build inlines (NEXT_PUBLIC_*, VITE_*…) are read at build time from the project’s variables.',
  'Never paper over a missing variable with a made-up value: Plovin fills the real ones. Never exit at start for a missing variable: log its name, let only what needs it fail, and keep `GET /` below 500.',
  'Stateless request handling: no local disk that has to persist, no background process; data goes to a database or a storage service, migrations run idempotently (a build step or the first request), never by hand.',
  SMOKE_RULE,
]

/**
 * Meant for code that gets built and run. renderBrief leaves this section out when nothing but
 * quick checks follow.
 */
export function rulesSection(facts: BriefFacts): string {
  // Without a deployment this is null, so the container rules apply. That is the case of a project
  // whose full tests build and start its container though nothing deploys it.
  const isHosted = facts.deploy && facts.deploy.route !== 'docker'
  const rules = isHosted ? HOSTED_RULES : containerRules(facts)
  // Numbered after the optional rules have been sorted out, so leaving one out makes no gap. With
  // HTTPS off, the smoke rule moves up from 8 to 7.
  return ['## What that asks of the code', ...rules.map((rule, at) => `${at + 1}. ${rule}`)].join('\n')
}

function containerRules({ deploy, releasesContainer, repo }: BriefFacts): string[] {
  // deployFacts has already fallen back to the exposed port. The second half matters when there is
  // no deployment and the Dockerfile is the one source left.
  const port = deploy?.containerPort ?? repo.exposed
  const compose = deploy?.compose
  // With compose, several Dockerfiles may be built, each with its own context, so the rule speaks
  // of them together. Otherwise it names the one file and says that its context is the repository
  // root.
  const subject = compose
    ? 'The Dockerfiles the compose file builds'
    : `${dockerfileOf({ deploy, repo })} (the repository root is the build context)`
  // Seven rules stand in any case and three depend on the facts: the proxy, the compose file and
  // container releases. A deployment with HTTPS and compose but no container releases gets nine.
  // The proxy rule is dropped on an explicit false, so code that is just tested still gets it.
  // With port 8080 known, the first rule uses it for listening, for the default of PORT and for
  // EXPOSE; these have to match, or the container listens where nobody asks. Without a port the
  // rule describes it in words.
  return [
    port
      ? `Listen on 0.0.0.0 (all interfaces, never only localhost/127.0.0.1) on port ${port}: read PORT with ${port} as the default, and EXPOSE ${port} in the Dockerfile. A static site too: serve the built files with a small web server (nginx, caddy…) on that port.`
      : 'Listen on 0.0.0.0 (all interfaces, never only localhost/127.0.0.1) on the stack’s usual port: read PORT with it as the default and EXPOSE it in the Dockerfile — stage 08 routes the port the Dockerfile EXPOSEs. A static site too: serve the built files with a small web server (nginx, caddy…).',
    `${subject}: multi-stage, a small runtime image, a non-root user, the production start command (no dev server, no watch mode), and a .dockerignore (.git, node_modules, .env*, build output). It must build for ${deploy?.platform ?? 'linux/amd64'} on any machine: multi-arch base images, and binaries downloaded by TARGETARCH, never for a fixed architecture.`,
    'Read configuration from the environment at run time. Every variable the code reads is in .env.example with a short comment and a safe example value (never a real secret), named the usual way: APP_URL / NEXT_PUBLIC_…_URL for the public address, …_SECRET / APP_KEY for secrets, DATABASE_URL / REDIS_URL / SMTP_… for services.',
    'Values a frontend build inlines (NEXT_PUBLIC_*, VITE_*, REACT_APP_*…) are empty in a plain `docker build`: read them at run time (server-side, or a small runtime config), or build through the compose file with `build.args`.',
    'Never paper over a missing variable with a made-up value (a localhost or compose host name, a placeholder URL, a fixed secret): Plovin fills the real ones. Never exit at start for a missing variable: log its name, let only what needs it fail, and keep `GET /` below 500.',
    'Start the HTTP server without waiting for the database or other services (connect lazily, or retry), and run migrations and other setup idempotently at start-up (or in a one-shot compose service) — never by hand.',
    ...(deploy?.https === false
      ? []
      : [
          'Behind the proxy: trust its X-Forwarded-* headers (trust proxy / proxy headers / forwarded-allow-ips), build absolute URLs from the public URL variable or those headers, and mark cookies Secure.',
        ]),
    SMOKE_RULE,
    ...(compose
      ? [
          `In the compose file: the routed service is \`${compose.service}\`; databases and caches with named volumes and healthchecks, depends_on with condition: service_healthy, \`\${VAR}\` for every secret (no literal secrets), host ports only where needed.`,
        ]
      : []),
    ...(releasesContainer
      ? [
          'Production runs the app’s container alone, with its image’s own command: what a compose file starts or sets serves tests. Unless the user has a database server of their own, keep all data (SQLite, uploads) in one folder that the Dockerfile creates, gives to the app’s user and then declares with VOLUME: only that folder is kept from version to version.',
        ]
      : []),
  ]
}

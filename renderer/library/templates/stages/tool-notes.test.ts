/*
 * Checks which notes a stage gets, in which tone and order. Each row holds a title, the arguments
 * for `told` and the expected short forms, which have to match exactly: an extra, absent or moved
 * note fails. Later words of a note can change freely.
 */
import { expect, test } from 'vitest'
import type { StageKind, StageMode } from '../../../../main/session/records'
import { stageToolNotes } from './tool-notes'

/**
 * Shortens a note to its tone and first three pieces, cut at spaces and colons. "Quick checks:
 * lint" splits into "Quick", "checks", an empty piece and "lint", which is why the expected text
 * ends in a space.
 */
const told = (kind: StageKind, tools: string[], mode: StageMode | null = null) =>
  stageToolNotes({ kind, tools, mode }).map(
    ({ text, tone }) => `${tone} ${text.split(/[ :]/).slice(0, 3).join(' ')}`,
  )

test.each<[string, Parameters<typeof told>, string[]]>([
  [
    'GitHub Actions wins over Vercel',
    ['deploy_test', ['github_actions', 'vercel', 'playwright']],
    [
      'info Deploys with GitHub',
      'info Without Cloudflare, the',
      'info Playwright opens the',
      'warn Vercel isn’t used',
    ],
  ],
  [
    'without tools it is Docker, which lacks its tools',
    ['deploy_test', []],
    [
      'warn Without Vercel or',
      'warn The Docker route',
      'info Without Cloudflare, the',
      'info The smoke test',
    ],
  ],
  [
    'a release on Docker has no smoke test',
    ['deploy_production', ['docker', 'nginx_proxy_manager', 'cloudflare', 'claude_code']],
    ['info Releases the tested', 'info Nginx Proxy Manager', 'info Cloudflare points the'],
  ],
  [
    'quick tests leave the scans out',
    ['testing', ['sonarqube', 'semgrep', 'playwright'], 'quick'],
    ['info Quick checks ', 'warn Semgrep isn’t run', 'warn SonarQube isn’t run'],
  ],
  [
    'Claude Code comes before OpenCode',
    ['validation', ['opencode', 'claude_code']],
    ['info Claude Code runs'],
  ],
  [
    'the vault, then the agent',
    ['features', ['opencode', 'obsidian']],
    ['info The agent reads', 'info OpenCode runs this'],
  ],
  ['nothing to say', ['features', ['vask']], []],
])('%s', (_, stage, notes) => expect(told(...stage)).toEqual(notes))

/*
 * Checks the wording and small decisions of the release screen by calling its helpers directly,
 * without rendering anything. The tests start from ready-made states, spread a few changed fields
 * over a copy, and compare the text or value that comes back. Header, gate, production card, setup
 * form and version names are all covered this way, so a changed sentence or rule shows up here
 * first. The shared states are used by many tests and must stay as they are, which is why
 * variations are new objects.
 */
import { expect, test } from 'vitest'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { localInput, toIsoTime } from './dialogs/schedule-dialog'
import {
  CONFIG,
  failed,
  first,
  inProduction,
  interrupted,
  locked,
  nextIteration,
  onActions,
  onVercel,
  ready,
  releaseOf,
  running,
  scheduled,
  stepsAt,
  view10,
} from './for-tests'
import { gateOf, metaOf } from './header'
import { validationText } from './notices'
import { factsOf } from './rail/production-card'
import { productionForm, productionInput } from './setup/production-form'
import { hasNewerVersion, nameOf, nextVersionName, notesLines, versionBefore } from './words'

/**
 * Keeps only the label of each entry, in the order metaOf gives them. A bare call describes
 * `ready`.
 */
const labels = (state = ready) => metaOf(state).map(({ label }) => label)

// toEqual fixes the order of the labels as well as their text, and the next check relies on it by
// reading the run from index 0. The checks after that use toContain, so they hold wherever the
// label stands.
test('the head names the run, the tools, the input and what goes out', () => {
  expect(labels()).toEqual([
    'Run #52 (not started)',
    'Docker · Nginx Proxy Manager · Cloudflare',
    'Input: Validation-report.md (approved)',
    'Image: halden/tidewatch:9c3e07b',
  ])
  expect(labels(running)[0]).toBe('Run #52')
  expect(labels(onVercel)).toContain('Vercel')
  expect(labels(onVercel)).toContain('Commit: 9c3e07b')
  expect(labels(onActions)).toContain('GitHub Actions · Cloudflare')
})

test('without a validation, production waits for the stage that comes before it', () => {
  const stage = projectOf(stagesOf([])).stages[7]!
  // The kind is what matters here: anything but 'validation' makes the texts name the stage
  // itself. Its number 8 is padded to “08” in the title.
  const upstream = { ...nextIteration.upstream!, number: 8, name: stage.name, kind: 'deploy_test' as const }
  // With no artifact name, the input label has to carry the name of the stage instead.
  const state = { ...nextIteration, upstream: { ...upstream, artifactName: null } }
  expect(labels(state)).toContain(`Input: ${stage.name} (not approved)`)
  expect(gateOf(state, true, () => {}).title).toBe('Waiting for stage 08')
  expect(gateOf(nextIteration, true, () => {}).title).toBe('Waiting for the validation')
})

// versionBefore leaves out the newest release by its deployment id, not by its version, and takes
// the first success among the others. So in the second row 4f2a91c is still found, although the
// release under way is for that very version.
test.each([
  ['the live version, when the cut-off release hadn’t switched yet', interrupted, '4f2a91c'],
  [
    'the same version, when it was being started once more',
    { ...interrupted, deployment: releaseOf(14, '4f2a91c', '') },
    '4f2a91c',
  ],
  ['nothing, before the first release', first, null],
])('what is put back is %s', (_, state, version) => expect(versionBefore(state)).toBe(version))

test('a release keeps its number, unless that is another one’s as well', () => {
  const releaseNotes = ready.releaseNotes!
  const releases = [releaseOf(12, 'b2', '', { called: 'v1.4.0' }), releaseOf(11, 'a1', '')]
  // b2 has a number of its own. a1 was never given one, so its version stands in for it.
  expect(['b2', 'a1'].map(version => nameOf({ releases }, version))).toEqual(['v1.4.0', 'a1'])
  // The notes carry v1.5.0, which no other version has, so c3 may take it. With v1.4.0, which
  // belongs to b2, it falls back to plain c3.
  expect(nextVersionName({ releases, releaseNotes }, 'c3')).toBe('v1.5.0')
  // Nobody has written new notes yet.
  expect(nextVersionName({ releases, releaseNotes: { ...releaseNotes, version: 'v1.4.0' } }, 'c3')).toBe('c3')
  // A release that failed doesn't use up its number: b3 was to be v1.5.0 but never went out, so c3
  // can still have it.
  const notOut = [releaseOf(13, 'b3', '', { called: 'v1.5.0', result: 'failed' }), ...releases]
  expect(nextVersionName({ releases: notOut, releaseNotes }, 'c3')).toBe('v1.5.0')
  // Once two versions share a number it can't tell them apart, so both go by their version.
  const alike = releases.map(release => ({ ...release, called: 'v1.4.0' }))
  expect(['b2', 'a1'].map(version => nameOf({ releases: alike }, version))).toEqual(['b2', 'a1'])
})

test('only a version that isn’t in production yet is offered', () => {
  // In the second state the tested image is the one that is live, and in the third there is no
  // image at all. Neither leaves anything to offer.
  expect([ready, inProduction, view10({ image: null })].map(hasNewerVersion)).toEqual([true, false, false])
})

test('notes lose their bullets, and nothing else', () => {
  // A bullet only counts at the start of a line and with white space after it. That is why
  // “**Four**” and “-6 °C” stay whole, and why the dash before “five” is left alone. The blank
  // line is dropped.
  expect(notesLines('- One\n\n  * Two\n+ Three\n**Four** - five\n-6 °C')).toEqual([
    'One',
    'Two',
    'Three',
    '**Four** - five',
    '-6 °C',
  ])
})

test('what runs in production is told by what is known of it', () => {
  const keys = (state = ready) => factsOf(state, 'Ines').map(({ key }) => key)
  expect(keys()).toEqual(['Deployed', 'Health', 'Ports', 'Variables', 'Rollback to'])
  // Before the first release nothing is live, so only the facts that come from the setup are left.
  expect(keys(first)).toEqual(['Ports', 'Variables'])
  expect(keys(onVercel)).not.toContain('Ports')
  // Gives undefined when the fact isn't listed, so a missing row fails the comparison instead of
  // throwing.
  const value = (state = ready, name = 'Ports') => factsOf(state, null).find(({ key }) => key === name)?.value
  expect(value()).toBe('3000→24016 / 24017 · auto')
  // A host port that is set in the config is shown by itself, without “auto” and without a second
  // port.
  expect(value(view10({ config: { ...CONFIG, ports: [{ container: 3000, host: 80 }] } }))).toBe('3000→80')
  const variables = { own: [], inherited: ['A'], changes: [] }
  expect(value(view10({ variables }), 'Variables')).toBe('1 from test')
})

// The patterns hold the start of each sentence and leave the middle free with `.+`. A skipped
// validation is told by its note alone, while a failed one gives the count first and then the
// note.
test.each([
  [{ status: 'running', passed: 3, total: 9, note: null }, /^Running .+ 3 of 9 passed so far\.$/],
  [
    { status: 'skipped', passed: 0, total: 0, note: 'No validation scenarios to run.' },
    /^No validation scenarios/,
  ],
  [{ status: 'failed', passed: 8, total: 9, note: 'Failed: map' }, /^8 of 9 .+ production\. Failed: map$/],
] as const)('the validation on production says %j', (validation, text) =>
  expect(validationText(validation)).toMatch(text),
)

test('a time is typed as it is here, and sent as it is everywhere', () => {
  // Months count from 0, so 2 is March. The date is built in local time, which makes the
  // expectations hold in whatever time zone the tests run.
  const at = new Date(2026, 2, 5, 9, 7)
  expect(localInput(at)).toBe('2026-03-05T09:07:00')
  expect(toIsoTime('2026-03-05T09:07:00')).toBe(at.toISOString())
  // Text that is no date comes back as it was typed. Calling toISOString on an invalid date would
  // throw.
  expect(toIsoTime('soon')).toBe('soon')
  expect(gateOf(scheduled, true, () => {}).title).toMatch(/^Scheduled for /)
})

// The smoke paths are typed as one text, and commas and runs of spaces both separate them: “/,
// /health   /login” becomes three paths.
test('the setup is saved with what its route uses, and a derived target stays derived', () => {
  const form = {
    ...productionForm(CONFIG),
    smokePaths: '/, /health   /login',
    env: 'KEY=1',
    envRemove: ['OLD'],
  }
  // A derived target isn't filled into the form, and productionInput then sends null for it. Were
  // it filled in, saving an untouched form would turn it into a fixed one. Only a target that came
  // from the setup is shown.
  expect(form.dnsTarget).toBe('')
  expect(productionForm({ ...CONFIG, dnsTargetFrom: 'setup' }).dnsTarget).toBe('proxy.halden.example')
  expect(productionInput(form, 'docker')).toEqual({
    hostname: CONFIG.hostname,
    dnsTarget: null,
    smokePaths: ['/', '/health', '/login'],
    migrationCommand: 'npm run migrate',
    proxied: true,
    extraHosts: [],
    ports: [{ container: '3000', host: '' }],
    env: 'KEY=1',
    envRemove: ['OLD'],
  })
  // What all three routes send. The rest depends on the route: Docker sends everything, Vercel
  // keeps the variables but no ports or extra hosts, and GitHub Actions leaves out the variables
  // too. For both hosted routes the migration command becomes null and the proxy is off, whatever
  // the form says.
  const hosted = { hostname: CONFIG.hostname, dnsTarget: null, smokePaths: ['/', '/health', '/login'] }
  const onVercelInput = {
    ...hosted,
    migrationCommand: null,
    proxied: false,
    env: 'KEY=1',
    envRemove: ['OLD'],
  }
  expect(productionInput(form, 'vercel')).toEqual(onVercelInput)
  expect(productionInput(form, 'github_actions')).toEqual({
    ...hosted,
    migrationCommand: null,
    proxied: false,
  })
})

/**
 * The same cut-off release, but as a rollback. A set `rollbackOf` is all that makes it one.
 */
const wayBack = { ...interrupted, deployment: { ...interrupted.deployment!, rollbackOf: 'b81d20e' } }

// The likelier way comes first: undoing for a release, retrying for a rollback. The third row has
// an upstream stage that isn't done, so retrying is gone. The fourth keeps only the newest
// release, so there is no earlier version to name.
test.each([
  ['Put 4f2a91c back, or retry.', interrupted],
  ['Retry, or put 4f2a91c back.', wayBack],
  ['Put 4f2a91c back.', { ...interrupted, upstream: locked.upstream }],
  ['Undo the release, or retry.', { ...interrupted, releases: interrupted.releases.slice(0, 1) }],
  ['Its last step is done: finish the release.', { ...interrupted, steps: stepsAt('end') }],
])('a release that was cut off says “%s”, as its buttons do', (text, state) => {
  // Both statuses have to lead to the same advice; only the sentence before it differs.
  const told = (status: 'failed' | 'running') =>
    gateOf({ ...state, run: { ...state.run!, status, drive: null } }, true, () => {}).description
  expect(told('failed')).toBe(`The app quit while it ran. ${text}`)
  // The run's member may only look from now on, say.
  expect(told('running')).toBe(`Nobody works on it any more. ${text}`)
})

test('a failed release tells why at the head', () => {
  expect(gateOf(failed, true, () => {}).title).toBe('Deployment stopped at step 6 of 6')
  // Without an outcome there is no step to name, so the title stays general and the error itself
  // becomes the description. toMatchObject compares just these two fields.
  expect(gateOf({ ...failed, outcome: null, error: 'The host is away.' }, true, () => {})).toMatchObject({
    title: 'The release stopped',
    description: 'The host is away.',
  })
})

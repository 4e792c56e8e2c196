/*
 * Checks the wording and the flags of the summary as a table, without rendering anything. Each row
 * has a name, a summary worked out from a platform answer and an Ollama status, and the fields it
 * must have. `toMatchObject` ignores the other fields, so a row states only what its case is
 * about.
 */
import { expect, test } from 'vitest'
import type { OllamaAccess } from '../../../common/connections'
import type { PlovinModels } from '../../../main/integrations/answers'
import { ACCESS, AWAY } from '../../integrations/setup/ollama/for-tests'
import { type OpencodeSummary, opencodeSummary } from './opencode-summary'

/**
 * `more` comes last and can replace any field, `opencode` included.
 */
const platformOf = (opencode: PlovinModels['opencode'], more: Partial<PlovinModels> = {}): PlovinModels => ({
  models: [],
  chosen: null,
  effective: 'large',
  error: null,
  opencode,
  ...more,
})
/**
 * The fields given are laid over `ACCESS`, while null stays null and stands for a status that
 * hasn't been read.
 */
const summary = (platform: PlovinModels | null, ollama: Partial<OllamaAccess> | null) =>
  opencodeSummary(platform, ollama && { ...ACCESS, ...ollama }, 'this computer')

const LARGE = { provider: 'plovin_platform', model: 'large' } as const
/**
 * The model carries its provider's prefix, which the summary cuts off: 'ollama/coder' is shown as
 * 'coder'.
 */
const ON_OLLAMA = { provider: 'ollama', model: 'ollama/coder' } as const
/**
 * A provider is named even here. The missing model is what tells the summary that nobody can take
 * turns.
 */
const NOBODY = { provider: 'plovin_platform', model: null } as const
const message = 'Your account has no credits.'

test.each<[string, OpencodeSummary, Partial<OpencodeSummary>]>([
  [
    'before Ollama is set up, its order counts for nothing',
    summary(platformOf(LARGE), { saved: false, primary: 'ollama', fallback: true }),
    { detail: 'With your Plovin credits.', fallback: 'No fallback', standIn: false, credits: 'plovin' },
  ],
  [
    'what the main process says holds',
    summary(platformOf(ON_OLLAMA), { primary: 'ollama' }),
    { model: 'coder', detail: 'On this computer, without Plovin credits.', credits: 'none' },
  ],
  [
    'a stand-in says why',
    summary(platformOf(LARGE), { ...AWAY, primary: 'ollama', fallback: true }),
    {
      title: 'OpenCode runs on the Plovin Platform',
      detail:
        'Ollama can’t take turns now (Nothing answers), so they run on the Plovin Platform until it can. With your Plovin credits.',
      standIn: true,
    },
  ],
  [
    'a refused account asks for the other provider',
    summary(platformOf(NOBODY, { refusal: { message } }), {}),
    {
      provider: null,
      title: 'No provider can take OpenCode’s turns',
      detail: `${message} Turn on the fallback to Ollama to keep stages running.`,
    },
  ],
  [
    'where nothing is set up, it names what can be',
    summary(platformOf(NOBODY, { refusal: { message } }), { saved: false }),
    {
      detail: expect.stringMatching(
        /^Your account has no credits\. Set up Ollama below, or connect Claude Code/,
      ),
    },
  ],
  [
    'without an answer, the providers themselves tell',
    summary(null, { fallback: true, local: false, url: 'https://models.example' }),
    { provider: 'ollama', credits: 'unknown', standIn: true, model: 'coder' },
  ],
])('%s', (_, shown, expected) => expect(shown).toMatchObject(expected))

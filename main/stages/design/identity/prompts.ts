// What stage 03 tells its agent: to propose directions for the visual identity, or to complete the brand around the user's
// own logo. The agent answers with a file in one of the shapes below, which `parseIdentity` reads.

import { fence } from '../../common/text'
import { kitLines } from './brand-kit'
import { briefLines } from './brief'
import { DIRECTION_IDS, IDENTITY_FILE, markFile } from './document'
import type { BrandKit, DirectionId, IdentityBrief, IdentityEngine, ShownDirection } from './records'

/**
 * `spec` and `product` have to be passed, if only as null. With `current`, `scope`, `feedback` and
 * `kit`, null and absent come to the same.
 */
export interface PromptInputs {
  /** Who reads the prompt: ChatGPT is also told to draw the marks, which are the symbols of the logos. */
  engine: IdentityEngine
  brief: IdentityBrief
  spec: { content: string; version: number } | null
  /** The features document, under its file's name. */
  product: { content: string; version: number; name: string } | null
  /** The directions that the user saw last, with their edits. */
  current?: readonly Pick<ShownDirection, 'id' | 'name' | 'summary' | 'rationale' | 'tokens'>[] | null
  /** Only this direction is made anew. */
  scope?: DirectionId | null
  feedback?: string | null
  kit?: BrandKit | null
  /**
   * `complete` takes effect only together with a `kit`; without one, or when this is absent,
   * directions are asked for.
   */
  task?: 'directions' | 'complete'
  /** Where there is no features document yet: how it will be called. */
  featuresDoc?: string
}

/**
 * The lines are joined by single line breaks, so the protocol stays one part among those that
 * `joined` sets apart by blank lines.
 */
export const identityProtocol = (featuresDoc = 'PRODUCT.md'): string =>
  [
    'You are running inside Plovin Arbenza, stage 03 — Visual identity: you are the brand designer who proposes logo directions and their design tokens. The user picks one of them and approves it.',
    `- Never ask the user questions in this stage. Decide from the brief, the SPEC and ${featuresDoc}.`,
    `- Write the result to ${IDENTITY_FILE} with your file tools, as plain JSON (no comments, no code fences).`,
    '- Then reply with one or two sentences about the directions.',
  ].join('\n')

/**
 * `featuresDoc` wins over the name of the given document: with `product.name` “FEATURES.md” and no
 * `featuresDoc`, the result is “FEATURES.md”. `documents` prints `product.name` directly, so if
 * both are passed they have to agree, or the prompt speaks of two files.
 */
export const documentName = ({
  product,
  featuresDoc,
}: Pick<PromptInputs, 'product' | 'featuresDoc'>): string => featuresDoc ?? product?.name ?? 'PRODUCT.md'

/**
 * Builds a list of parts in which one that doesn't apply is a falsy value, and leaves it to
 * `joined` to drop those. The brief and the documents come first, then the shape and rules of the
 * answer, and at the end what the user last saw and said about it.
 */
export function generatePrompt(inputs: PromptInputs): string {
  const { engine, kit = null, task, scope = null, current } = inputs
  // The check narrows the local `kit` but not `inputs.kit`, so it is spread in again to fit the
  // type of `completePrompt`. `scope` has no effect there: the answer is asked for as direction A
  // in any case.
  if (task === 'complete' && kit) return completePrompt({ ...inputs, kit })
  // Serves both as the filter for `current` and as the list of marks to draw. With `scope` “B”,
  // ChatGPT is told to save just B's mark, and the earlier A and C aren't shown to it.
  const requestedIds = scope ? [scope] : DIRECTION_IDS
  // Empty when nothing was shown yet, and also when `current` doesn't have the direction in
  // `scope`. The part with `currentIntro` is then left out.
  const lastShown = (current ?? []).filter(({ id }) => requestedIds.includes(id))
  const currentIntro = scope
    ? `This refines direction ${scope}. It is now:`
    : 'This is a regeneration. The directions the user saw:'
  return joined([
    ...opening(inputs),
    kit && [KIT, ...kitLines(kit, 'directions')].join('\n'),
    ...documents(inputs),
    `Write ${IDENTITY_FILE} with this shape:\n${SHAPE}`,
    rules(directionRules(scope, kit !== null)),
    engine === 'chatgpt' ? drawMarks(requestedIds) : DRAW_NOTHING,
    lastShown.length > 0 && `${currentIntro}\n${directionsBlock(lastShown)}`,
    ...closing(inputs),
  ])
}

/**
 * Has no part about drawing, even for ChatGPT, since `COMPLETE_RULES` already forbid images. Only
 * the first of `current` is shown, as a completed brand has a single direction. When `current` is
 * empty, its length 0 becomes the part, which is why `Part` allows 0.
 */
function completePrompt(inputs: PromptInputs & { kit: BrandKit }): string {
  const { kit, current } = inputs
  return joined([
    ...opening(inputs),
    [
      'The brand the user already has (keep every value exactly as given; add only what is missing):',
      ...kitLines(kit, 'complete'),
    ].join('\n'),
    ...documents(inputs),
    `Write ${IDENTITY_FILE} with this shape:\n${COMPLETE_SHAPE}`,
    rules(COMPLETE_RULES),
    current?.length && `What the user saw last time:\n${directionsBlock(current.slice(0, 1))}`,
    ...closing(inputs),
  ])
}

// ── Parts of both prompts ────────────────────────────────────────────────────────────────────────────────────────

/** Whatever is no text is left out of the prompt. */
type Part = string | false | null | undefined | 0

/**
 * Without the filter, a condition that fails would be printed as the word “false”. An empty string
 * is dropped too, so empty feedback leaves no gap.
 */
const joined = (parts: readonly Part[]) => parts.filter(Boolean).join('\n\n')
const rules = (lines: readonly Part[]) =>
  ['Rules:', ...lines.filter(Boolean).map(line => `- ${line}`)].join('\n')

/** ChatGPT takes no system prompt, so its protocol stands in front. */
const opening = (inputs: PromptInputs): Part[] => [
  inputs.engine === 'chatgpt' && identityProtocol(documentName(inputs)),
  `The brief for the visual identity:\n${briefLines(inputs.brief).join('\n')}`,
]

/**
 * Heading and fenced text are two parts, so a blank line stands between them, and both go when the
 * document is null. The fence marks where the document's text ends and the instructions go on.
 */
const documents = ({ spec, product }: PromptInputs): Part[] => [
  ...(spec ? [`The approved SPEC.md (version ${spec.version}):`, fence('spec', spec.content)] : []),
  ...(product
    ? [
        `The approved ${product.name} (version ${product.version}) — the features of this release:`,
        fence('product', product.content),
      ]
    : []),
]

const closing = ({ feedback }: PromptInputs): Part[] => [
  feedback && `Feedback from the user for this run:\n${feedback}`,
]

/** Without the logos: their SVG is long, and would only cost. */
function directionsBlock(directions: NonNullable<PromptInputs['current']>): string {
  // Picks the fields by name, because the type doesn't keep a caller from passing objects that
  // also have an `svg`. The tokens stay nested under `tokens`, unlike in `SHAPE`, where colors and
  // typography belong to the direction itself.
  const entries = directions.map(({ id, name, summary, rationale, tokens }) => ({
    id,
    name,
    summary,
    rationale,
    tokens,
  }))
  return fence('current', JSON.stringify(entries, null, 2))
}

const LOOK =
  '`name`: one or two words. `summary`: under 40 characters, the palette and the feel, like “Indigo + coral on light”.'
/**
 * A phrase without a full stop, since both lists of rules set it into a sentence of their own.
 */
const ROLES =
  'the roles “Primary”, “Accent”, “Text” (the darkest, for body text), “Surface” (a light background) and optionally “Success” or “Warning”'
const READABLE = 'Text on Surface must pass WCAG AA'
const SAMPLES =
  '`samples`: a tagline under 40 characters and one body sentence, used to preview the typography.'
const LANGUAGE =
  'Write the brief values, samples, names, summaries and rationales in the language in which the SPEC is written.'

// ── Directions ───────────────────────────────────────────────────────────────────────────────────────────────────

const KIT = 'The brand the user already has (keep every value exactly as given):'

/**
 * The first rule has to fit `scope`, because the answer is parsed with the same scope. The
 * `markColors` rule goes with the white background in the `markPrompt` rule: a shape near white
 * couldn't be told from it.
 */
const directionRules = (scope: DirectionId | null, hasKit: boolean): Part[] => [
  scope
    ? `Exactly one direction, with the id “${scope}”. Keep what still works and change what the feedback asks for.`
    : 'Three directions, “A”, “B” and “C”, that are clearly different concepts (another metaphor, another form), not color variants of one mark.',
  hasKit &&
    'Under “The brand the user already has” stands what is fixed: each of its colors goes into the `colors` of every direction with its exact hex (and its role when given), and its fonts stay unchanged. Add only what is missing, and take the `markColors` from the given colors.',
  `${LOOK} \`rationale\`: one or two sentences tied to the brief.`,
  `\`colors\`: 4 to 6 entries with name, role and a “#RRGGBB” hex; ${ROLES}. ${READABLE}.`,
  '`markColors`: the 1 to 3 hexes from `colors` in which the mark is drawn; never the Surface color or anything near white.',
  '`typography`: Google Fonts families only; heading weight 600 to 800, body weight 400.',
  '`spacing`: the spacing grid in px, 4 or 8. `radius`: the corner radius in px, 0 to 16.',
  '`markPrompt`: a complete prompt for an image model that draws only the symbol of the direction, with no words or letters unless the concept is a monogram: a flat vector logo mark with solid fills in the `markColors` hexes only; bold, simple shapes that still read at 16 px; no gradients, shadows, outlines, textures, 3D or mockups; centered, taking about 60 % of a square canvas, on a plain pure white (#FFFFFF) background.',
  SAMPLES,
  'Respect every constraint of the brief.',
  LANGUAGE,
]

/**
 * The paths come from `markFile`, by which the finished marks are also looked up later, so the two
 * can't drift apart. For “B” alone the text says “the direction” and “.vask/identity/b/mark.png”;
 * for three ids, “each direction” and the three paths separated by commas.
 */
function drawMarks(ids: readonly DirectionId[]): string {
  const directions = ids.length > 1 ? 'each direction' : 'the direction'
  const them = ids.length > 1 ? 'them' : 'it'
  return [
    `After writing the file, create the mark image of ${directions} with your own image generation tool from its \`markPrompt\` (square, plain white background), and save ${them} as ${ids.map(markFile).join(', ')}.`,
    'Don’t draw the marks as SVG or with code, and don’t create or change any other file: Plovin vectorizes the images into logo.svg, logo-mono.svg and logo-inverse.svg, and writes styleguide.md itself.',
  ].join('\n')
}

const DRAW_NOTHING =
  'Don’t create images, SVG or any other file: Plovin draws each mark from its `markPrompt`, vectorizes it, and writes styleguide.md itself.'

/**
 * The example keeps to the rules above, and has to when either is changed: five colors lie within
 * 4 to 6, both `markColors` occur in `colors`, and the radius 6 lies within 0 to 16. It shows one
 * direction; how many are wanted is said in the rules.
 */
export const SHAPE = `{
  "brief": { "category": "Event ticketing", "audience": "Organizers of small clubs", "tone": ["warm", "direct", "confident"] },
  "samples": { "heading": "Doors open in a tap", "body": "Sell tickets, scan them at the door, and see who is in." },
  "directions": [
    {
      "id": "A",
      "name": "Open door",
      "summary": "Indigo + coral on light",
      "rationale": "A door that stands open is what every organizer sells; coral brings the warmth of the evening.",
      "markPrompt": "Flat vector logo mark: an open door seen from the front, the frame in #2F3BAE, the light that falls through it in #FF6B5E. Solid fills, bold simple shapes, centered on a plain pure white (#FFFFFF) background, no text.",
      "markColors": ["#2F3BAE", "#FF6B5E"],
      "colors": [
        { "name": "Indigo", "role": "Primary", "hex": "#2F3BAE" },
        { "name": "Coral", "role": "Accent", "hex": "#FF6B5E" },
        { "name": "Ink", "role": "Text", "hex": "#14172B" },
        { "name": "Paper", "role": "Surface", "hex": "#F7F7FB" },
        { "name": "Leaf", "role": "Success", "hex": "#1E8E5A" }
      ],
      "typography": { "heading": { "font": "Sora", "weight": 700 }, "body": { "font": "Inter", "weight": 400 } },
      "spacing": 8,
      "radius": 6
    }
  ]
}`

// ── Completing the user's own brand ──────────────────────────────────────────────────────────────────────────────

const COMPLETE_RULES = [
  'The brand already exists, and there is no logo to design: exactly one direction, with the id “A”, that completes the brand around the user’s logo.',
  `\`colors\`: every color that the user gave, with its exact hex (and its role when given), plus only what is missing among ${ROLES}; 4 to 6 entries in all, taken from the logo’s colors or in harmony with them. ${READABLE}.`,
  '`typography`: the user’s fonts unchanged; for a missing one, a Google Fonts family that suits the logo’s lettering and the brief; heading weight 600 to 800, body weight 400.',
  '`spacing`: 4 or 8. `radius`: 0 to 16, matching the logo’s shapes (sharp or round).',
  `${LOOK} They name the brand’s look. \`rationale\`: one or two sentences on how what you added fits the logo.`,
  'No `markPrompt`, no `markColors`, and no images, SVG or other files: Plovin uses the user’s logo, and writes the logo files and styleguide.md itself.',
  SAMPLES,
  LANGUAGE,
]

/**
 * Leaves out `markPrompt` and `markColors`, because the answer for a brand with a logo is parsed
 * with `needMark` off. The single color just shows the form of an entry; the number, 4 to 6, comes
 * from `COMPLETE_RULES`.
 */
const COMPLETE_SHAPE = `{
  "brief": { "category": "…", "audience": "…", "tone": ["…"] },
  "samples": { "heading": "…", "body": "…" },
  "directions": [
    {
      "id": "A",
      "name": "Harbor light",
      "summary": "Indigo + coral on light",
      "rationale": "How the added colors and fonts fit the logo and the brief.",
      "colors": [
        { "name": "Indigo", "role": "Primary", "hex": "#2F3BAE" }
      ],
      "typography": { "heading": { "font": "Sora", "weight": 700 }, "body": { "font": "Inter", "weight": 400 } },
      "spacing": 8,
      "radius": 6
    }
  ]
}`

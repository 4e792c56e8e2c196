// What stage 04 tells its agent when screens are to be drawn.

import { penGuardLine } from '../../../../agents'
import { fence } from '../../../common/text'
import type { ProductFeature } from '../../../definition/features/records'
import { DESIGN_MD, LOGO_FILE, SCREENS_FILE, SHAPE, screenOf } from '../inventory'
import type { PlacedLogo } from '../logo/place'
import type { ScreenScope, ScreensInventory } from '../records'
import { designMdRules } from './design-md'

/**
 * The rules that hold for whichever task the prompt sets. They lean on generatePrompt: the agent
 * is told to skip get_app_state because the prompt names the document, so that prompt has to go on
 * giving the file path and the project's id.
 */
export const flowProtocol = (featuresDoc = 'PRODUCT.md'): string =>
  [
    'You are running inside Plovin Arbenza, stage 04 — Screen flow, as the product designer: you design the product’s screens in Pen.dev through its MCP tools (mcp__pen_dev__*) and describe them for Plovin. The user reviews the screens and how they cover the features, then approves.',
    `- Never ask the user questions in this stage. Decide from ${featuresDoc}, the styleguide and the SPEC.`,
    '- Work only in the Pen.dev document that the prompt names, and only through `execute` with its filePath. The prompt says all that get_app_state would, and you don’t need the browser tool.',
    `- Write ${SCREENS_FILE} (plain JSON, no comments, no code fences) and ${DESIGN_MD} with the file tools.`,
    '- End with a reply of one or two sentences about what you designed.',
  ].join('\n')

/** The text of a document that an earlier stage has handed on. */
interface ApprovedDocument {
  /**
   * Goes into the prompt whole, inside a fence that sets it apart from the instructions around it.
   */
  content: string
  version: number
}

/**
 * All that the prompt depends on. Null, false and empty values are meaningful: they drop a block
 * or choose another wording, so a caller passes them on and needs no placeholder text.
 */
export interface DrawInputs {
  /**
   * The id ends up in the guard line that starts every script, so it must belong to the project
   * whose document is at `penPath`. The name is only mentioned in the text.
   */
  project: { id: string; name: string }
  /** The design file's absolute path. */
  penPath: string
  /**
   * The kinds "screens" and "gaps" take their details from `current`. Without it, their lists in
   * the task are empty.
   */
  scope: ScreenScope
  /** The features in scope. Empty when the project has no list of them. */
  features: readonly ProductFeature[]
  /**
   * Its name has a second use: languageOf gives it to the agent as the document whose language the
   * texts follow. When this is null, the SPEC takes that place.
   */
  product: (ApprovedDocument & { name: string }) | null
  styleguide: ApprovedDocument | null
  /** Whether the checkout has SPEC.md. */
  hasSpec: boolean
  /** Whether the checkout has the logo's file. */
  hasLogo: boolean
  /** The screens so far, with the gaps that `coverageOf` finds. Null before the first design. */
  current: ScreensInventory | null
  /** Frames of screens that are on no list yet: a turn was cut off while it drew them. */
  unfinishedFrames?: readonly { nodeId: string; name: string; screen: string | null }[]
  /** Sections of one page in place of screens. */
  singlePage: boolean
  /** The logo in the design document. Null: it isn't there yet. */
  logo: PlacedLogo | null
}

const json = (value: unknown) => JSON.stringify(value, null, 2)

/**
 * Builds the blocks in reading order: the document and its rules, the task, the material to work
 * from, and last the two files to write. A block whose input is absent turns into a falsy value
 * and is filtered out at the end, so the prompt never mentions a document that the agent doesn't
 * have.
 */
export function generatePrompt(inputs: DrawInputs): string {
  const { features, product, styleguide, hasSpec, current, unfinishedFrames, singlePage } = inputs
  // The word that the blocks share for what is drawn. It changes the prose only: the keys of the
  // JSON file, such as "screens", are the same for a page of sections.
  const unit = singlePage ? 'section' : 'screen'
  const blocks = [
    penBlock(inputs),
    `How to design:\n${designRules(inputs).join('\n')}`,
    taskBlock(inputs, unit),
    features.length
      ? featuresBlock(features)
      : `The project has no feature list: design the ${unit}s that the SPEC describes, and leave "features" and "gaps" empty.`,
    product &&
      `The approved ${product.name} (version ${product.version}):\n${fence('product', product.content)}`,
    styleguide &&
      `The approved styleguide.md (version ${styleguide.version}), the visual identity to apply:\n${fence('styleguide', styleguide.content)}`,
    hasSpec &&
      `The approved SPEC is .vask/specs/SPEC.md in the checkout: read it for the personas, the platform and the ${unit}s that it names already.`,
    current && `The current ${SCREENS_FILE}:\n${fence('current', json(plain(current)))}`,
    unfinishedFrames?.length &&
      `An earlier turn was cut off, and has left these frames in the document. Look at them first, then finish them in place of drawing them again, or delete what isn’t needed:\n${fence('begun', json(unfinishedFrames))}`,
    `Write ${SCREENS_FILE} when the design is done, with this shape:\n${SHAPE}`,
    `Rules for it:\n${inventoryRules(inputs, unit).join('\n')}`,
    designMdRules({
      values: 'with the styleguide’s values normative',
      hasVariants: true,
      last: singlePage
        ? 'Page (a table of every section in page order: name, purpose, Pen.dev frame id; then the conversion path)'
        : 'Screens (a table of every screen: name, purpose, features, Pen.dev frame id; then the flows and their steps)',
      language: languageOf(inputs),
    }),
  ]
  // Removes null for a missing product or styleguide, false for no SPEC, and undefined or 0 for no
  // unfinished frames. Without the filter, such values would leave stray words or empty paragraphs
  // in the text.
  return blocks.filter(Boolean).join('\n\n')
}

/**
 * Expects at least one feature. generatePrompt has a sentence of its own for an empty list, which
 * also tells the agent to leave "features" and "gaps" empty.
 */
export const featuresBlock = (features: readonly ProductFeature[]): string =>
  `The features in scope, with the ids to use in ${SCREENS_FILE}:\n${fence('features', json(features))}`

/**
 * Names the five fields one by one and passes each screen through screenOf, so that anything else
 * the record holds on the inventory stays out of the prompt. A new field of the inventory has to
 * be added here before the agent sees it.
 */
const plain = ({ screens, flows, gaps, components, breakpoints }: ScreensInventory): ScreensInventory => ({
  screens: screens.map(screenOf),
  flows,
  gaps,
  components,
  breakpoints,
})

/** Rules for every script that an agent runs in Pen.dev, whether it draws or only reads. */
export const scriptRules = (projectId: string): string[] => [
  '- Start every execute snippet with this exact line:',
  `  ${penGuardLine(projectId)}`,
  '  It fails the call, and rolls it back, when the call would land in another document. When a call fails with PLOVIN_WRONG_DOCUMENT, stop and reply that design.pen isn’t open in Pen.dev.',
  '- When a call can’t reach Pen.dev ("failed to connect"), try again for up to a minute, and read the project’s documents in between: Pen.dev refuses calls for up to a minute after another session closes.',
]

/**
 * The path is there twice: once as plain text, and once through JSON.stringify, which quotes and
 * escapes it for use in a call. A Windows path such as C:\a\b.pen becomes "C:\\a\\b.pen" there,
 * which a raw path between quotes wouldn't survive.
 */
const penBlock = ({ project, penPath }: DrawInputs) =>
  [
    `The document is ${penPath}, open in Pen.dev. Plovin created it for the project (${project.name}, id ${project.id}).`,
    'Rules for Pen.dev:',
    '- First read the pen.dev skill with read_skill: "SKILL.md" (no path), then "pen-schema.md", "execute.md" and the platform guide ("guide/web-app.md", or "guide/mobile-app.md" for a mobile product); "guide/design-system.md" and "guide/table.md" when they apply.',
    `- Pass "filePath": ${JSON.stringify(penPath)} in every execute call.`,
    ...scriptRules(project.id),
    '- Never delete the variable "plovin-project".',
  ].join('\n')

/** The document whose language the product speaks. */
const languageOf = ({ product }: DrawInputs) => product?.name ?? 'the SPEC'

/**
 * The first and last rules are the same for every product. Between them, the logo rules may be
 * missing altogether, and the layout rules are either those for a page or those for separate
 * screens, never both, because the two arrange the canvas in opposite ways.
 */
function designRules(inputs: DrawInputs): string[] {
  const { logo, hasLogo, singlePage } = inputs
  return [
    '- Tokens: define the styleguide’s colors (by role), font families, spacing and radius as document variables first (SetVariables merges them), and reference them as "$name" everywhere instead of raw values.',
    '- Components: build repeated parts (buttons, inputs, navigation items, table rows, badges, cards, dialogs) as reusable components on a top-level frame named "Components" above the screens, and use instances of them in the screens.',
    ...logoRules(logo, hasLogo),
    ...(singlePage ? PAGE_RULES : screenRules(languageOf(inputs))),
    '- Check every screen with TakeScreenshot, and fix clipped text, collapsed layouts and weak contrast before you move on.',
    '- Leave the frames outside this run’s scope exactly as they are: don’t move, rename, restyle or delete them.',
  ]
}

/**
 * A logo that is in the document already wins over the file. Otherwise the agent would be told to
 * rebuild shapes that are there. With neither, no rule is given and the prompt doesn't mention an
 * approved logo.
 */
function logoRules(logo: PlacedLogo | null, hasLogoFile: boolean): string[] {
  if (logo) return [placedLogoRule(logo)]
  return hasLogoFile ? [LOGO_FILE_RULE] : []
}

/**
 * The inverse logo is optional, and the sentence has to read well either way. With color "a1" and
 * inverse "b2" it names both nodes and goes on with "them" and "they are"; with "a1" alone it says
 * "it" and "it is".
 */
function placedLogoRule({ color, inverse, width, height }: PlacedLogo): string {
  const components = inverse
    ? `as the reusable components "Logo" (node ${color}) and, for dark backgrounds, "Logo · Inverse" (node ${inverse})`
    : `as the reusable component "Logo" (node ${color})`
  const them = inverse ? 'them' : 'it'
  const theyAre = inverse ? 'they are' : 'it is'
  return `- Logo: the approved logo is already in the document ${components}, ${width} × ${height} px, exactly as approved. Use instances of ${them} wherever the brand shows; you may move ${them} into the Components frame. Never redraw, recolor or restyle the logo: ${theyAre} final. Don’t read the SVG files under .vask/identity, that work is done.`
}

/**
 * Only used while the logo is a file and not yet a component. It spells out how SVG elements map
 * to nodes because here the agent draws the logo itself, whereas placedLogoRule forbids just that.
 */
const LOGO_FILE_RULE = `- Logo: the approved logo is ${LOGO_FILE} in the checkout, with logo-inverse.svg beside it for dark backgrounds. Read it and rebuild its shapes in a reusable "Logo" component: each path element as a path node with the path data as geometry and its color as fill, each rect, circle, polygon or text as the matching node, at the scale of the SVG’s viewBox. Use it wherever the brand shows. It may be the brand’s own logo, so keep it exactly as drawn.`

/**
 * The type is "plovin-screen" for sections too, and only the placeholder for the id follows the
 * unit. Screens and sections are thus marked in the same way in the document.
 */
const frameMetadata = (unit: string) =>
  `metadata {type: "plovin-screen", screen: "<the ${unit}’s id>"} on every ${unit} frame`

/**
 * The canvas rule leaves 160 px between neighbours: with screens 1440 wide, the first at x 0, the
 * next ones begin at 1600 and 3200.
 */
const screenRules = (document: string) => [
  `- Screens: one top-level frame per screen, named after it, 1440 wide for a desktop or web product (390 for a mobile-first one), of a realistic height and with clipping on; real content (names, numbers, dates) in the language of ${document}, never lorem ipsum; ${frameMetadata('screen')}.`,
  '- Canvas: the Components frame on top, the screens below it in flow order, left to right, 160 px apart (one row per flow when that reads better).',
  '- States that a feature depends on (empty, error, success, a confirmation dialog, each step of a wizard) are screens of their own, or frames next to their screen.',
]

/**
 * Sections touch, so that the column looks like the finished page. A hero at y 0 that is 800 high
 * puts the next section at y 800, and if that one is 600 high, the third at 1400. Form states
 * stand to the right because they would break the column.
 */
const PAGE_RULES = [
  `- Sections: the product is one landing page, designed as a stack of sections. Each is its own top-level frame named after it (such as "Hero", "How it works", "Pricing", "FAQ", "Footer"), 1440 wide (390 for a mobile-first page), of a realistic height and with clipping on; real copy in the language of the SPEC (the offer, the proof, the call to action), never lorem ipsum; ${frameMetadata('section')}.`,
  '- Canvas: the Components frame on top, the sections below it in page order, in one column without gaps: the same x for all, each y the previous y plus the previous height.',
  '- The hero carries the main call to action, repeated near the end. The states of the page’s form (success, error) and any dialog that it opens are frames to the right of their section.',
]

/**
 * Every kind of scope returns its own text, and there is no default: with strict null checks, a
 * new kind without a case here is a compile error and not a prompt without a task.
 */
function taskBlock({ scope, current, singlePage }: DrawInputs, unit: string): string {
  const feedback = (text: string) => `Feedback:\n${text}`
  switch (scope.kind) {
    case 'all': {
      // With no list of screens there is nothing to keep or rework, so the whole design is asked
      // for. The same kind of scope becomes a rework as soon as a list exists.
      if (!current) {
        return singlePage
          ? 'Task: design the whole page, every section that the SPEC describes, in order: the hero with the call to action first, then what makes visitors act (benefits, how it works, proof, pricing or the offer, the FAQ), a closing call to action and the footer.'
          : 'Task: design the whole screen flow. Every feature in scope has at least one screen, and the main paths through the product are flows.'
      }
      // Stands in only when the feedback is null, so that the task doesn't end in an empty
      // heading.
      const usual = singlePage ? 'Improve the sections.' : 'Improve the screens and close the coverage gaps.'
      return `Task: rework the ${singlePage ? 'page' : 'screen flow'} with the user’s feedback. Keep what already works, and change what the feedback asks for.\n\n${feedback(scope.feedback ?? usual)}`
    }
    case 'screens': {
      // Follows the order of the inventory, not that of the request: with screens a, b and c, the
      // ids [c, a] give a, then c. An id that is no longer on the list is left out without an
      // error.
      const chosen = current?.screens.filter(({ id }) => scope.screenIds.includes(id)) ?? []
      return `Task: redesign only these ${unit}s. Keep their ids, and their frames when possible, or replace them in place.\n${fence('chosen', json(chosen.map(screenOf)))}\n\n${feedback(scope.feedback)}`
    }
    case 'add': {
      const { name, purpose, features } = scope
      // A new section shifts what is below it: one that is 500 high, put in at y 800, moves the
      // section that was there to 1300. Screens have free space around them and need no such step.
      const place = singlePage
        ? 'Put it in the page where it belongs, move the sections below it down so that the column has no gap or overlap, and add it to the "Page" flow in that order.'
        : 'Place it on the canvas next to the screens that it connects to, and add it to the flows where it belongs.'
      return `Task: add one ${unit}.\n${fence('new', json({ name, purpose, features }))}\n${place}`
    }
    case 'gaps':
      // The scope itself carries no list, so the gaps come from the current inventory, and have to
      // be up to date when the prompt is built.
      return `Task: close the coverage gaps listed here. Design the missing ${unit}s or flow steps (confirmations, wizard steps, success and error states), and wire them into the flows.\n${fence('gaps', json(current?.gaps ?? []))}`
  }
}

/**
 * Stable ids matter beyond the file: taskBlock finds the screens to redesign by id, so one that
 * was renamed between runs would no longer match. The last rule is added only when there is a
 * current file to start from.
 */
const inventoryRules = ({ singlePage, current }: DrawInputs, unit: string): string[] => [
  singlePage
    ? '- "screens": every section frame of design.pen, in page order from top to bottom, without the Components frame, the logo and the frames of form states.'
    : '- "screens": every screen frame of design.pen, without the Components frame and the logo.',
  '- Ids are kebab-case and stay the same across runs. nodeId is the frame’s id. purpose is under 40 characters.',
  `- "features": the ids of the features that each ${unit} serves.`,
  singlePage
    ? '- "flows": one flow named "Page" whose steps are every section in page order, plus the conversion path (the call to action, the form, its success state) when the page has a form.'
    : '- "flows": the paths through the product; their "steps" are screen ids, in order.',
  '- "gaps": be honest. List every feature in scope without a screen, and every feature whose multi-step interaction (a confirmation, a wizard, an export, a deletion) has no flow yet; [] when there is none.',
  '- "components": the names of the document’s reusable components. "breakpoints": the widths that you designed for.',
  ...(current ? ['- Start from the current file, and change only what this run changed.'] : []),
]

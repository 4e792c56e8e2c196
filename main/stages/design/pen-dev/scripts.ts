// The scripts that run inside Pen.dev. They know only what Pen.dev offers to scripts, as `Get` and `Print`, and print their answer as JSON
// behind "PLOVIN:".

export const RESULT = 'PLOVIN:'

const printAnswer = (value: string) => `Print(${JSON.stringify(RESULT)} + JSON.stringify(${value}));`

/** Does nothing but answer, to find out whether the document can be reached. */
export const ONLY_ANSWER = printAnswer('true')

export interface Frame {
  id: string
  name: string
  width: number | null
  height: number | null
  /** The id of the screen that it was drawn for. Null: nobody has said. */
  screen: string | null
  /** It is a component, and no screen. */
  reusable: boolean
}

/** Answers with the frames that aren't within another one. */
export const TOP_FRAMES = `const frames = [];
Get(null, node => {
  if (node.type === "frame") {
    const { name, bounds, metadata, reusable } = node;
    const screen = metadata && metadata.screen;
    frames.push({
      id: String(node.id),
      name: typeof name === "string" ? name : "",
      width: Math.round(bounds.width),
      height: Math.round(bounds.height),
      screen: typeof screen === "string" ? screen : null,
      reusable: Boolean(reusable),
    });
  }
  return false;
});
${printAnswer('frames')}`

/** Answers with the names of all components. */
export const COMPONENTS = `const names = [];
Get(null, node => {
  if (node.reusable) names.push(String(node.name || node.id));
});
${printAnswer('names')}`

/** Answers with the ids of the top nodes, and with all that isn't in a node. A whole document would be too much for one answer. */
export const OUTLINE = `const ids = [];
Get(null, node => {
  ids.push(node.id);
  return false;
});
const { variables, themes } = GetVariables();
${printAnswer('{ ids, variables, themes }')}`

export const wholeNode = (id: unknown): string =>
  printAnswer(`Get(${JSON.stringify(id)}, { includePathGeometry: true })`)

export const exportPng = (id: string, folder: string, scale: number): string =>
  `Export([${JSON.stringify(id)}], "png", ${JSON.stringify(folder)}, { scale: ${scale} });
${printAnswer('true')}`

export interface LogoComponent {
  name: string
  /** `sha`: the digest of the SVG that the component was made from. */
  metadata: { type: string; variant: string; sha: string }
  paths: object[]
}

/**
 * Puts the components into the document, and answers with their ids by their variants. One that is there already keeps its id, and is only
 * drawn anew when its SVG has changed. It is looked for in frames as well, but for those of screens: the
 * agent may have moved it.
 */
export const logoComponents = (
  components: readonly LogoComponent[],
  size: { width: number; height: number },
): string => `const size = ${JSON.stringify(size)};
const there = [];
Get(null, node => {
  if (node.reusable && node.metadata) there.push(node);
  return !(node.metadata && node.metadata.type === "plovin-screen");
});
const placed = {};
for (const { name, metadata, paths } of ${JSON.stringify(components)}) {
  const { type, variant, sha } = metadata;
  const old = there.find(node => node.metadata.type === type && node.metadata.variant === variant);
  if (old) {
    placed[variant] = old.id;
    if (old.metadata.sha === sha) continue;
    for (const child of Get(old.id, { depth: 1 }).children || []) Delete(child.id);
    Update(old.id, { ...size, metadata });
  } else {
    const { x, y } = FindEmptySpace({ ...size, direction: "top", padding: 80 });
    placed[variant] = Insert(null, { type: "frame", name, reusable: true, layout: "none", x, y, ...size, metadata });
  }
  for (const path of paths) Insert(placed[variant], path);
}
${printAnswer('placed')}`

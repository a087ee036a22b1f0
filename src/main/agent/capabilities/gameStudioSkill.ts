/** How the thorough game agent works. It names only tools that its session has, and no example of a generated file. */
import type { SkillSource } from '../tools/skills.ts'

/**
 * Puts the session's media tools into an otherwise fixed guide. The list should not be empty, or
 * the section on art would name no tool; the studio's `unavailableReason` keeps it out of sessions
 * where that would happen. The guide also relies on names defined elsewhere: the `game` tool with
 * `set_metadata` and `set_icon`, the `browser` tool with `probe` and `eval`, and the sections of
 * `game.js`. Whoever renames one of these has to change the text as well.
 */
export function gameStudioSkill(mediaTools: string[]): SkillSource {
  // Each name goes between backticks: `generateImage` and `editImage` become "`generateImage` /
  // `editImage`", while a single name stands without a slash.
  const draw = mediaTools.map((name) => `\`${name}\``).join(' / ')
  // A session announces the skill under this name. The body is a template literal, so a backtick
  // in it needs a backslash, and `${draw}` is the one place that gets filled in.
  return {
    name: 'html-game-studio',
    description:
      'Build a playable browser game in this folder: plan it, grow the running scaffold edit by edit, draw its art, play-test it, and fill in its library card.',
    body: `The folder holds a small game that already runs: \`index.html\` (a canvas that fills the window) and \`game.js\`. You turn it into the game that the user asked for, and it keeps running all the way.

## 1. Plan

Write \`design.md\` before any code:
- the mechanic in two sentences: what the player does, and why it is fun;
- the controls, for keyboard and for pointer or touch;
- the entities: how each one looks, moves and meets the others, with sizes and speeds in numbers;
- how one scores, wins and loses, and what gets harder with time;
- a checklist of 5 to 12 small edits, the first of which makes the core of the game playable.

## 2. Build, one edit at a time

\`game.js\` has seven sections, each below a line like \`// === update ===\`. Read the file, then replace one section, or one function in it, for each point of the checklist. Never write the whole file anew. Tick each point off in \`design.md\`.
- Keep the script a classic one (\`<script src="game.js">\`): no modules, no \`fetch\`, no libraries or fonts from elsewhere. The user opens the finished page straight from the disk.
- Move everything by time (\`step\`), never by frame. Take sizes from the canvas.
- Add a title with the controls, and an end with the score from which one key or tap starts again. A restart empties every list.
- Let the player see and hear each hit, point and loss: a flash, a few particles, a short Web Audio tone after the first key.
- Keep \`window.__game\` pointing at the real state.

## 3. Play-test after every few edits

Open "index.html" with the \`browser\` tool, then \`probe\`. Fix what the verdict names, open and probe again until it is clean. Use \`eval\` to bring the game where you want to look at it: the last life, the next level, the end and the restart.

## 4. Draw the art

Once the game plays well, make its pictures with ${draw}: first the background or the main figure, and one cover that shows the game at its best. Ask for one thing in each picture, in one common style; for figures ask for a plain background. Generating takes minutes, so two to four pictures are enough. Use only paths that a call has reported under "savedFiles", load them with \`new Image()\`, and draw the plain shapes until they have loaded.

## 5. Finish

Play-test once more. Then use the \`game\` tool: \`set_metadata\` with a short title and one sentence on how the game plays, and \`set_icon\` with the cover. Tell the user the controls in two lines, and ask for nothing.`,
  }
}

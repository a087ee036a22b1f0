/**
 * Unit tests that this Windows can't run, by the reason: a file, or a part of a test's name. It is wine 8 with
 * Node.js 22, without tar and a shell.
 */
interface Excluded {
  /**
   * Paths from the root of the repository, with forward slashes. Each stands for all tests of that
   * file, so it fits where the reason holds for the whole file. It may be missing, as under the
   * reason about links, so whoever reads the table has to expect undefined.
   */
  files?: string[]
  /**
   * Parts of names, compared as text, so a short part can take in more tests than intended. Some
   * go on just far enough to pick one case: "is refused: up" leaves cases with another ending
   * alone. The blank that ends "Linux packages " counts too. One part holds a dollar sign and
   * dots, which would need escaping in a regular expression.
   */
  tests?: string[]
}

/**
 * The key is the reason as a sentence, and everything below it shares that reason, so a test that
 * fails for another one belongs under another key. Paths and names are plain strings that the type
 * checker can't compare with the tests: when a test is renamed or a file moves, its entry here has
 * to follow, or it no longer matches.
 */
export const excluded: Record<string, Excluded> = {
  'They are about a Unix: its file modes, signals, package manager, or names that differ in case.': {
    files: ['src/main/oneCard.test.ts'],
    tests: [
      'Linux packages ',
      'many elevated commands need one prompt',
      'chmod 600 notes.txt',
      'a read-only tree becomes removable',
      'a read-only installation is copied to the user once',
      'a key is kept encrypted, without the blanks',
      'on Linux an address or a path stays one argument',
      'the runtime of the maker: all is there',
      'are probed once, and again after an installation',
      'a model that the system holds on to',
      'only folders of unfinished downloads go',
      'a server that died or hangs is replaced',
      'a model that is asked for during a stop waits',
      'a server that an earlier run left behind is ended, one of this run stays',
    ],
  },
  'They need a shell or tar.': {
    files: ['src/main/adapters/install/processes/ownedProcesses.test.ts'],
    tests: [
      'an agent in the sandbox reaches nothing outside its folder',
      'a command that names no limit of its own',
      'long output is shortened, and whole in a file that goes with the session: on the real',
      'a command that writes without an end',
      'what a command leaves in the background',
      'on the real computer, files are written only',
    ],
  },
  'Links lead nowhere in wine, two programs can listen at one pipe, and a folder can be read like a file.': {
    tests: [
      'deleting a link',
      'deleting a model in a folder reached through a link',
      'finds language models behind a link',
      'models behind links, as ComfyUI does',
      'leads to another disk, it always does',
      'has moved to another disk, with a link in its place',
      'what is left of an update that was cut off',
      'the library measures each model and never follows a link',
      'a second start is told to the first',
      'a source outside or of another kind is refused: up',
      'a medium whose name climbs',
      'a second file of a name gets another one',
      'nothing outside is touched, and what the system refuses',
      'a cover is a copy of a picture in the folder',
      'gives pages the probe, everything else as it is',
      'one file that may not go keeps all of them back',
      'links that lead back to where they lie',
      'ln -s "$PWD/notes.txt"',
      'ln -s notes.txt link',
      'a folder is refused in words for its owner',
      'a turn that an answer started reports under it',
    ],
  },
  'Node.js 22 lacks what they need, or wine is too slow for them.': {
    files: ['src/main/kernel/start/proxy.test.ts', 'src/main/persist/crash/killedWriter.test.ts'],
    tests: ['documents and letters of older encodings', 'plays the starting game as a person would see it'],
  },
  'Workflows keep their backslashes on Windows.': {
    tests: ['Windows paths in workflows get slashes'],
  },
  'They play through thousands of orders of events, which are the same everywhere, and take minutes there.': {
    files: ['src/main/artifact/schedules.test.ts', 'src/main/kernel/orchestrator/schedules.test.ts'],
  },
}

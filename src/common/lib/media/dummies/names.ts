/** The instant workflows of developers, apart from all that they are made of: whoever lists workflows knows them by name. */
export const DUMMY_PRESETS = {
  image: 'Dummy Image (test)',
  edit: 'Dummy Edit (test)',
  video: 'Dummy Video (test)',
  model3d: 'Dummy 3D Model (test)',
} as const

/** The blocks that come after the first screen, each with the frames that wait for it. */

export {}

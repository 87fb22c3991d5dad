/** The little web site that Atlas looks after, and the three things that it does to it, over and over. */

import { table } from '@/util/table'

/**
 * One job from beginning to end: its name, the words around it, the edits in their order, and the
 * command that checks the result.
 */
export interface SiteChore {
  task: string
  /** What Atlas says before it edits, and at the end. */
  plan: string
  report: string
  /**
   * Each `old` in the chores below is a verbatim piece of that file in `SITE`, with its
   * indentation and line breaks. Whoever changes a page there must change the piece here too.
   */
  edits: [path: string, old: string, fresh: string][]
  check: string
}

/**
 * The keys are the paths that the edits name and that the pages link to, so renaming one means
 * changing all three places.
 */
export const SITE = table({
  'index.html': `<!doctype html>
<html lang="en">
<head>
  <meta charset="utf-8">
  <title>Winter Prints</title>
  <link rel="stylesheet" href="style.css">
</head>
<body>
  <h1>Welcome to our web site</h1>
  <p>We sell prints.</p>
  <a href="gallery.html">Gallery</a>
  <a href="contact.html">Contact</a>
</body>
</html>
`,
  'gallery.html': `<h1>Gallery</h1>
<div class="photos">
  <img src="lake.jpg">
  <img src="birches.jpg">
  <img src="harbour.jpg">
</div>
<a href="index.html">Back</a>
`,
  'contact.html': `<h1>Write to us</h1>
<form method="post">
  <input name="mail" type="email" required>
  <textarea name="words" required></textarea>
  <button>Send</button>
</form>
`,
  'style.css': `body {
  width: 960px;
  margin: 0 auto;
  font-family: system-ui;
}

h1 {
  font-size: 48px;
}

.photos img {
  width: 300px;
}

input:invalid {
  border-color: red;
}
`,
})

/**
 * Each chore has a page of its own, but all three edit `style.css`. Their pieces of it do not
 * overlap, and no replacement brings back or removes a piece that another chore looks for, so they
 * can follow each other in any order. The piece `.jpg">` stands three times in the gallery; every
 * other piece stands once in its file. In the last chore the hint must come directly after the
 * input, because the new rule finds it with `+`: it stays hidden until the browser counts the
 * field as invalid after the person has used it.
 */
export const SITE_CHORES: SiteChore[] = [
  {
    task: 'Landing page',
    plan: 'The headline says nothing, and the page is **960 pixels** wide whatever the screen. I will mend both.',
    report: 'The landing page has its new headline, and it now fits a small phone. All tests pass.',
    edits: [
      [
        'index.html',
        '  <h1>Welcome to our web site</h1>\n  <p>We sell prints.</p>',
        '  <h1>Winter, for your wall</h1>\n  <p>Photographs of the north,\n     printed by hand.</p>',
      ],
      ['style.css', '  width: 960px;', '  max-width: 60rem;\n  padding: 1rem;'],
      ['style.css', '48px', 'clamp(2rem, 8vw, 3rem)'],
    ],
    check: 'npm test',
  },
  {
    task: 'Faster photos',
    plan: 'The gallery fetches every photo at once. They can wait until they are scrolled to.',
    report: 'Photos now load as you scroll to them. The gallery opens in under a second.',
    edits: [
      ['gallery.html', '.jpg">', '.jpg" loading="lazy">'],
      ['style.css', '  width: 300px;', '  width: 100%;\n  aspect-ratio: 3 / 2;'],
    ],
    check: 'npm run build',
  },
  {
    task: 'Contact form',
    plan: 'The form turns red before anybody has typed, and never says why.',
    report: 'The contact form now says what is missing instead of only turning red.',
    edits: [
      [
        'contact.html',
        '"email" required>',
        '"email" required>\n  <p class="hint">We need an address to answer you.</p>',
      ],
      ['style.css', 'input:invalid {\n  border-color: red;', 'input:not(:user-invalid) + .hint {\n  display: none;'],
    ],
    check: 'npm test',
  },
]

/** The cloud assistant of the demo. It understands a few words, and is kind about all others. */

import { flatten, VOICE_RATE_HZ } from '@/util/pcm'
import { table } from '@/util/table'
import { handToNova, haveLetterWritten, haveQuestionAsked, offerToStopAll } from './demo/jobs'
import { file, lookAtFiles, page, picture } from './demo/showing'
import { quoted } from './demo/wording'
import { atSpeechRate, chime, SPEECH_RATE_HZ } from './sound'
import type { Script } from './turns'
import type { Turn } from './turns/turn'
import { sentencesOf } from './voice-out'

const THOUGHT_MS = 300
const SLOW_STAGE_MS = 5000

export const GREETING = `Hello! I am the demo assistant. I run on this machine, and nothing you write leaves it. Try typing:

- **help** for the whole list
- **think** to watch me think
- **speak** to hear me. Or talk to me: I know no words, but I play your own voice back
- **picture**, **page** or **file** to be shown something, or send me a photo with the + key
- **slow** to queue, edit, recall and stop while I am busy
- **work** to have an agent do something, and **stop all** to call everything off`

/** Short enough to be seen whole on a phone, where an answer is read from its end. */
const HELP = `## What to type

| type | and you see |
|---|---|
| **think** | my thoughts, then folded above the answer |
| **speak** | a spoken reply, with its transcript |
| **picture** | two pictures to zoom and swipe |
| **page** | a web page; ask twice for two versions |
| **file** | a text file and a PDF |
| **slow** | a long turn: write meanwhile, or stop it |
| **work** | a task handed to Nova |
| **letter** | what one agent writes to another |
| **question** | an agent that needs your yes or no |
| **stop all** | what runs, and whether to stop it |
| **more** | what else to try, and a taste of Markdown |`

const MORE = `## What else to try

1. Write to one of the agents in the list. Atlas reads a second line while working; Nova queues it.
2. Open a second window. Both stay in step.
3. Go offline, write something, and come back. It arrives, once.

My lines are plain functions, in \`cloud/assistant.ts\`:

\`\`\`ts
turn.think('A greeting, I believe.')
await turn.pause(300)
turn.say('Hello!')
\`\`\`

All of this is written in Markdown: https://commonmark.org/help/`

const THOUGHTS = [
  'A chance to think aloud. I need something to think about.',
  'Say: the best day of the week to put a new shop online.',
  'Not Friday. Whatever breaks then stays broken until Monday.',
  'Not Monday either, which is busy enough.',
  'On Thursday only one day is left for repairs.',
  'That leaves Tuesday and Wednesday.',
  'Tuesday has one more quiet day behind it.',
  'Tuesday morning, then. Worth remembering.',
]

const SPOKEN = 'This is how a reply sounds. It plays while it arrives. Tap it to stop, or to hear it again.'

const SLOW_STAGES = ['Putting the kettle on…', 'Letting the tea steep…', 'Pouring…']

const smallTalkInEnglish = (line: string) =>
  `I got ${line}. Being a demo, I know only a few tricks: type help for the list`

const SMALL_TALK = table<(line: string) => string>({
  zh: (line) => `收到 ${line}。我只是演示助手，会的不多：输入 help 查看列表`,
  ko: (line) => `${line} 잘 받았어요. 데모라서 할 수 있는 게 많지 않아요. 목록을 보려면 help를 입력하세요`,
  ru: (line) => `Получено: ${line}. Я демо и умею немного: введите help, чтобы увидеть список`,
  es: (line) => `Recibí ${line}. Soy una demo y sé pocos trucos: escribe help para ver la lista`,
  ar: (line) => `وصلتني رسالتك ${line}. أنا نسخة تجريبية وأعرف القليل فقط: اكتب help لعرض القائمة`,
})

const TRICKS = table<Script>({
  help,
  more: ({ say }) => say(MORE),
  think,
  picture,
  page,
  file,
  speak,
  slow,
  work: handToNova,
  letter: haveLetterWritten,
  question: haveQuestionAsked,
  'stop all': offerToStopAll,
})

export function assistantAnswers(turn: Turn): void | Promise<void> {
  if (turn.recording) return playBack(turn, turn.recording)
  if (turn.files.length > 0) return lookAtFiles(turn)
  // Phones add a capital and a full stop by themselves.
  const word = turn.text.toLowerCase().replace(/^\/|[.!?\s]+$/g, '')
  return (TRICKS[word] ?? smallTalk)(turn)
}

async function help(turn: Turn): Promise<void> {
  await ponder(turn, ['Fetching the list.'])
  turn.say(HELP)
}

async function think(turn: Turn): Promise<void> {
  await ponder(turn, THOUGHTS)
  turn.say('I thought about when to put a new shop online: **Tuesday morning**. It leaves three days to mend things.', {
    thinking: { text: THOUGHTS.join('\n') },
    receipts: [{ k: 'memory', t: 'launches are best on Tuesday mornings' }],
  })
}

function speak(turn: Turn): Promise<void> {
  return turn.speak({ sentences: sentencesOf(SPOKEN) })
}

/** There is no recogniser, so the only real voice to be had is the person's own. */
function playBack(turn: Turn, recording: Buffer): Promise<void> {
  const voice = atSpeechRate(recording, VOICE_RATE_HZ)
  const text = `I heard ${(voice.length / SPEECH_RATE_HZ).toFixed(1)} seconds. This demo understands no speech, so here is your own voice.`
  return turn.speak({ sentences: [{ text, sound: flatten([chime(), voice]) }] })
}

async function slow(turn: Turn): Promise<void> {
  turn.say('This takes me 15 seconds, so write me something meanwhile. You can edit or recall it, or stop me.', {
    interim: 1,
  })
  for (const stage of SLOW_STAGES) {
    turn.doing(stage)
    await turn.pause(SLOW_STAGE_MS)
  }
  turn.say('The tea is ready. Thank you for waiting!')
}

async function smallTalk(turn: Turn): Promise<void> {
  await ponder(turn, ['Reading your line.'])
  turn.say((SMALL_TALK[turn.account.lang] ?? smallTalkInEnglish)(quoted(turn.text)))
}

async function ponder(turn: Turn, thoughts: string[]): Promise<void> {
  for (const thought of thoughts) {
    turn.think(thought)
    await turn.pause(THOUGHT_MS)
  }
}

/*
 * Simulates chat partners as small state machines that are moved on by calls to `advance`, not by
 * timers. A player goes from reading to typing or moving and back to reading, and `due` says when
 * its next step may happen. `receive` stores the user's line and leaves a reply on the player,
 * which `advance` later turns into a draft and then a chat line. Players are changed in place,
 * while the `players` and `messages` arrays are replaced when entries are added or cleared.
 */
import {takeCodeUnits} from "#src/lib/text/text-limits.ts";
import {HUMAN_CHAT_MAX_CHARS} from "../chat/chat-records.ts";
import {cycle, DEMO_GREETINGS, demoIdleLine, demoReplyTo} from "./demo-lines.ts";
import {clampLabelPosition, type DemoTarget, type Glide, pointOnDemoPath} from "./demo-targets.ts";

/**
 * As many names as colours, so each name keeps its colour when the lists wrap around.
 */
const DEMO_PLAYER_NAMES = ["Alex", "Sam", "Jamie", "Riley", "Morgan", "Casey", "Jordan", "Taylor"] as const;
const DEMO_PLAYER_COLORS = [
  "#a8c7fa",
  "#f8b4c8",
  "#b7dfac",
  "#f8ca8b",
  "#cbb6f5",
  "#8fd8d4",
  "#edb59e",
  "#d6d892",
] as const;

const MAX_LINES = 80;
/** The minimum gap between any two players' lines. */
const LINE_GAP_MS = 2500;
/**
 * Applies only when a reading player has no reply waiting; otherwise it moves.
 */
const IDLE_LINE_CHANCE = 0.35;

export interface DemoPlayer extends Glide {
  readonly id: number;
  readonly name: string;
  readonly color: string;
  phase: "reading" | "typing" | "moving";
  /** When the current phase ends, on the monotonic clock. */
  due: number;
  draft: string;
  /** Selects the next idle line. */
  turn: number;
  /** The line to type next. */
  reply: string | null;
}

export interface DemoChatLine {
  readonly id: number;
  /** The player whose conversation it belongs to. */
  readonly playerId: number;
  readonly name: string;
  readonly color: string;
  readonly content: string;
  /** Written by the user. */
  readonly own: boolean;
  readonly createdAt: number;
}

/** Simulated friends for recording demos. Every `now` is on the monotonic clock. */
export class DemoPlayerSimulation {
  players: readonly DemoPlayer[] = [];
  messages: readonly DemoChatLine[] = [];
  private readonly random: () => number;
  /** Players added since the last `clear`. */
  private serial = 0;
  // Ids are never reused, so a new player cannot inherit a draft or a read mark.
  private nextPlayerId = 1;
  private messageId = 0;
  /**
   * Negative infinity lets the first line pass the gap check at any time.
   */
  private lastMessage = Number.NEGATIVE_INFINITY;

  constructor(random: () => number = Math.random) {
    this.random = random;
  }

  add(now: number, width: number, height: number): DemoPlayer {
    const serial = this.serial++;
    // Serial 8 gives round 1 and name index 0, hence “Alex 2”.
    const round = Math.floor(serial / DEMO_PLAYER_NAMES.length);
    const name = cycle(DEMO_PLAYER_NAMES, serial);
    const spot = {x: this.between(0.2, 0.7) * width, y: this.between(0.2, 0.6) * height};
    const to = clampLabelPosition(spot, width, height);
    const player: DemoPlayer = {
      id: this.nextPlayerId++,
      name: round > 0 ? `${name} ${round + 1}` : name,
      color: cycle(DEMO_PLAYER_COLORS, serial),
      phase: "reading",
      due: now + this.between(1800, 3000),
      from: clampLabelPosition({x: to.x - 90, y: to.y + 40}, width, height),
      to,
      start: now,
      duration: this.between(900, 1600),
      bend: this.between(-20, 20),
      draft: "",
      turn: serial,
      reply: cycle(DEMO_GREETINGS, serial),
    };
    this.players = [...this.players, player];
    return player;
  }

  clear(): void {
    this.players = [];
    this.messages = [];
    this.lastMessage = Number.NEGATIVE_INFINITY;
    // Restarts names, colours and greetings. The player and message counters keep running.
    this.serial = 0;
  }

  /** The user writes to a player, by default a random one. */
  receive(text: string, now: number, playerId?: number): void {
    // Trimmed before it is cut, so surrounding blanks do not use up the limit, and a blank text
    // becomes empty and is ignored.
    const content = takeCodeUnits(text.trim(), HUMAN_CHAT_MAX_CHARS);
    // Without players the index finds nothing, and the text is dropped.
    const player =
      playerId === undefined
        ? this.players[Math.floor(this.random() * this.players.length)]
        : this.players.find(({id}) => id === playerId);
    if (!content || !player) return;
    this.append({playerId: player.id, name: "You", color: "#eeeeee", content, own: true});
    // Replaces a reply or greeting that the player has not started to type.
    player.reply = demoReplyTo(content);
    // Only a reading player is rescheduled. One that is typing or moving finishes that first, and
    // the reply waits until its next reading phase ends.
    if (player.phase === "reading") player.due = now + this.between(800, 1800);
  }

  /** Steps every player that is due. Returns whether there was one. */
  advance(now: number, pickTarget: () => DemoTarget): boolean {
    // Selected once before stepping, so a player takes at most one step per call, even after a
    // long pause between calls.
    const due = this.players.filter(player => player.due <= now);
    for (const player of due) {
      if (player.phase === "typing") this.finishTyping(player, now);
      else if (player.phase === "moving") this.enter(player, "reading", now + this.between(2500, 7000));
      else if (player.reply || this.random() < IDLE_LINE_CHANCE) this.startTyping(player, now, pickTarget);
      else this.startMoving(player, now, pickTarget());
    }
    return due.length > 0;
  }

  private between(min: number, max: number): number {
    return min + this.random() * (max - min);
  }

  private append(line: Omit<DemoChatLine, "id" | "createdAt">): void {
    // `createdAt` is wall-clock time, unlike the `now` values, and must not be compared with them.
    // Beyond the limit, the oldest line is dropped.
    this.messages = [...this.messages, {...line, id: ++this.messageId, createdAt: Date.now()}].slice(
      -MAX_LINES,
    );
  }

  private enter(player: DemoPlayer, phase: DemoPlayer["phase"], due: number): void {
    player.phase = phase;
    player.due = due;
  }

  private startTyping(player: DemoPlayer, now: number, pickTarget: () => DemoTarget): void {
    // The target is picked and the turn advanced only for an idle line; a reply uses neither.
    player.draft = player.reply ?? demoIdleLine(pickTarget(), player.turn++);
    player.reply = null;
    // Typing time grows with the draft: 40 characters take 800 to 1600 ms plus 1400 to 2600 ms.
    this.enter(player, "typing", now + this.between(800, 1600) + player.draft.length * this.between(35, 65));
  }

  private finishTyping(player: DemoPlayer, now: number): void {
    // The player stays in the typing phase and tries again when the gap is over: with a last line
    // at 3650, a draft ready at 3900 waits until 6150. If several wait, the first in the list
    // speaks and the others are put off again.
    if (now - this.lastMessage < LINE_GAP_MS) {
      player.due = this.lastMessage + LINE_GAP_MS;
      return;
    }
    const {id, name, color, draft} = player;
    this.append({playerId: id, name, color, content: draft, own: false});
    this.lastMessage = now;
    this.enter(player, "reading", now + this.between(5000, 11_000));
  }

  private startMoving(player: DemoPlayer, now: number, {target}: DemoTarget): void {
    // Must come first: the current point is computed from the old path, which the next lines
    // overwrite. A new glide thus starts where the label is now.
    player.from = pointOnDemoPath(player, now);
    player.to = target;
    player.start = now;
    player.duration = this.between(900, 2100);
    player.bend = this.between(-35, 35);
    // The phase ends together with the glide, so reading starts on arrival.
    this.enter(player, "moving", now + player.duration);
  }
}

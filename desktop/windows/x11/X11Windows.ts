import { X11Connection } from './X11Connection';

/** What the browser itself has no command for. */
interface Wishes {
  frameless: boolean;
  /** The smallest size, in pixels of the screen. */
  minimum: { width: number; height: number };
}

const frameProperty = '_MOTIF_WM_HINTS';
const sizeProperty = 'WM_NORMAL_HINTS';

/** Finds the browser's windows on the display and speaks to the window manager about them. */
export class X11Windows {
  private readonly connection: X11Connection;
  private readonly className: string;
  private readonly expected: ((id: number) => void)[] = [];

  private constructor(connection: X11Connection, className: string) {
    this.connection = connection;
    this.className = className;
    connection.on('windowCreated', (id) => this.meet(id));
    connection.watchDesktop();
  }

  /** Null where windows are not X11's. */
  static async open(className: string): Promise<X11Windows | null> {
    const connection = process.platform === 'linux' ? await X11Connection.open() : null;
    return connection && new X11Windows(connection, className);
  }

  /**
   * The middle of the primary monitor, as far as panels leave it free. Null when nobody knows, or where the
   * browser counts in larger pixels than the display.
   */
  async centreFor({
    width,
    height,
  }: {
    width: number;
    height: number;
  }): Promise<{ x: number; y: number } | null> {
    const { connection } = this;
    const [[monitor], free, settings] = await Promise.all([
      connection.monitors(),
      connection.property(connection.root, '_NET_WORKAREA'),
      connection.property(connection.root, 'RESOURCE_MANAGER'),
    ]);
    const dots = Number(/^Xft\.dpi:\s*(\d+)/m.exec(settings?.value.toString('latin1') ?? '')?.[1] ?? 96);
    if (!monitor || !free || free.value.length < 16 || dots !== 96) return null;
    const [left = 0, top = 0, freeWidth = 0, freeHeight = 0] = numbers(free.value);
    const x = Math.max(monitor.x, left);
    const y = Math.max(monitor.y, top);
    const right = Math.min(monitor.x + monitor.width, left + freeWidth);
    const bottom = Math.min(monitor.y + monitor.height, top + freeHeight);
    return { x: Math.round((x + right - width) / 2), y: Math.round((y + bottom - height) / 2) };
  }

  /** The next window that the browser opens. Call this beforehand, so that the window never shows with a frame. */
  next(): X11Window {
    const id = new Promise<number>((resolve) => this.expected.push(resolve));
    return new X11Window(this.connection, id);
  }

  /** A new window's properties arrive one by one. Windows without a role are internal to the browser. */
  private async meet(id: number): Promise<void> {
    if (this.expected.length === 0) return;
    const { connection } = this;
    const telling = await Promise.all([connection.atom('WM_CLASS'), connection.atom('WM_WINDOW_ROLE')]);
    const look = async () => {
      const [name, role] = await Promise.all([
        connection.property(id, 'WM_CLASS'),
        connection.property(id, 'WM_WINDOW_ROLE'),
      ]);
      if (!name || !role) return;
      connection.off('propertyChanged', changed);
      if (name.value.toString('latin1').split('\0')[1] === this.className) this.expected.shift()?.(id);
    };
    const changed = (window: number, property: number) => {
      if (window === id && telling.includes(property)) look();
    };
    connection.on('propertyChanged', changed);
    connection.watchProperties(id);
    await look();
  }
}

/** One window of the browser, as the window manager knows it. */
export class X11Window {
  readonly id: Promise<number>;
  private readonly connection: X11Connection;
  private wishes: Wishes = { frameless: true, minimum: { width: 0, height: 0 } };

  constructor(connection: X11Connection, id: Promise<number>) {
    this.connection = connection;
    this.id = id;
    this.keepWishes();
  }

  async wish(wishes: Partial<Wishes>): Promise<void> {
    this.wishes = { ...this.wishes, ...wishes };
    const id = await this.id;
    await Promise.all([this.writeFrame(id), this.writeSizes(id)]);
  }

  /** Brings the window to the front; a program's own request may be refused while the user works elsewhere. */
  async activate(): Promise<void> {
    const asPager = 2;
    await this.connection.askManager(await this.id, '_NET_ACTIVE_WINDOW', [asPager]);
  }

  /** The browser overwrites these properties at any time, so ours are restored after each change. */
  private async keepWishes(): Promise<void> {
    const { connection } = this;
    const id = await this.id;
    const [frame, size] = await Promise.all([connection.atom(frameProperty), connection.atom(sizeProperty)]);
    connection.on('propertyChanged', (window, property) => {
      if (window !== id) return;
      if (property === frame) this.writeFrame(id);
      if (property === size) this.writeSizes(id);
    });
    await this.wish({});
  }

  private async writeFrame(id: number): Promise<void> {
    const aboutDecorations = 2;
    const decorations = this.wishes.frameless ? 0 : 1;
    await this.write(id, frameProperty, frameProperty, [aboutDecorations, 0, decorations, 0, 0]);
  }

  private async writeSizes(id: number): Promise<void> {
    const { width, height } = this.wishes.minimum;
    const present = (await this.connection.property(id, sizeProperty))?.value ?? Buffer.alloc(18 * 4);
    const [flags = 0, ...hints] = numbers(present);
    const hasMinimum = 1 << 4;
    hints.splice(4, 2, width, height);
    await this.write(id, sizeProperty, 'WM_SIZE_HINTS', [flags | hasMinimum, ...hints]);
  }

  /** Writes only what differs; otherwise each write would trigger the next. */
  private async write(id: number, name: string, type: string, values: number[]): Promise<void> {
    const present = await this.connection.property(id, name);
    if (present && String(numbers(present.value)) === String(values)) return;
    await this.connection.setProperty(id, name, type, values);
  }
}

function numbers(bytes: Buffer): number[] {
  return Array.from({ length: bytes.length / 4 }, (_, index) => bytes.readUInt32LE(index * 4));
}

import type { Clock } from './Clock';

export interface Notice {
  id: string;
  type: string;
  title: string;
  content: string;
  created_at: string;
  is_read: boolean;
  priority: string;
  action_page?: string;
  action_url?: string;
}

/** What the client shows under its bell; the same for every account. */
export class Notices {
  readonly all: Notice[] = [];
  private readonly clock: Clock;

  constructor(clock: Clock) {
    this.clock = clock;
    this.add({ title: '欢迎使用', content: '这里是练习服务：图片由本机生成，点数不是真钱，可以放心尝试。' });
  }

  add(notice: Partial<Notice>): Notice {
    const added = {
      id: `notice_${this.all.length + 1}`,
      type: 'announcement',
      title: '通知',
      content: '',
      created_at: this.clock.stamp(),
      is_read: false,
      priority: 'normal',
      ...notice,
    };
    this.all.unshift(added);
    return added;
  }

  /** Marks the named notices as read; without names, all. */
  read(ids: string[]): void {
    for (const notice of this.all) notice.is_read ||= ids.length === 0 || ids.includes(notice.id);
  }
}

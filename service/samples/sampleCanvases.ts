/*
 * Builds three sample canvases out of text and picture nodes and creates them through the control
 * route. Two helpers fill in what nodes of a kind have in common, so the list below gives just
 * titles, contents and positions.
 */
import type { PlainClient } from '../testing/plainClient';

const note = (title: string, markdown: string, position_x: number, position_y: number) => ({
  node_type: 'markdown',
  title,
  position_x,
  position_y,
  width: 280,
  height: 180,
  payload: { markdown },
});

/**
 * `media` is a description in words, not an address, and it doubles as the editor's message. For a
 * video node the result is spread first and its type and size are overridden after it.
 */
const picture = (title: string, media: string, position_x: number, position_y: number) => ({
  node_type: 'image',
  title,
  position_x,
  position_y,
  width: 240,
  height: 320,
  media,
  editor_state: { message: media },
});

/**
 * Edges name nodes by their place in the same canvas's `nodes`, counted from 0, so reordering
 * nodes means renumbering edges. In the second canvas `[1, 2, 'reference']` leads from the beach
 * scene to the video.
 */
const canvases = [
  {
    title: '秋冬针织 · 详情页',
    nodes: [
      note('面料说明', '燕麦色羊毛混纺，落肩版型，袖口罗纹收边。', 120, 260),
      picture('上身效果', '燕麦色针织衫的上身效果', 520, 200),
    ],
    edges: [[0, 1]],
  },
  {
    title: '随行杯 · 夏日海报',
    nodes: [
      picture('商品图', '白底随行杯', 120, 200),
      picture('海岸场景', '随行杯放在浅色沙滩上', 480, 200),
      { ...picture('环绕短片', '镜头绕随行杯半圈', 840, 240), node_type: 'video', width: 384, height: 216 },
    ],
    edges: [
      [0, 1, 'reference'],
      [1, 2, 'reference'],
    ],
  },
  {
    title: '护肤精华 · 主图方案',
    nodes: [
      note('卖点', '陶土色磨砂瓶身，黄铜色滴管盖。补水保湿，清爽不黏腻。', 140, 130),
      picture('商品图', '精华瓶，纯白背景', 160, 390),
      picture('方案一', '精华瓶立在石膏圆台上，清晨窗光', 580, 110),
      picture('方案二', '精华瓶四周散落珍珠', 580, 480),
      picture('方案三', '精华瓶与墙面上的叶影', 960, 290),
    ],
    edges: [
      [0, 2],
      [1, 2, 'reference'],
      [1, 3, 'reference'],
      [2, 4, 'reference'],
    ],
  },
];

export async function addCanvases(main: PlainClient): Promise<void> {
  // One at a time, so the canvases are created in the order listed.
  for (const canvas of canvases) await main.control('POST', '/canvases', canvas);
}

import { isNodeBusy } from '../../../pages/canvas/document/canvasNodes';
import { createCanvasDocument } from '../../../pages/canvas/store/createCanvasDocument';
import { createDerivation } from '../../../pages/canvas/video/createDerivation';
import { createConcats } from '../../../pages/canvas/video/VideoConcat';
import { canvasSubject } from '../../../service/canvas/canvasSubject';
import { seedCanvas } from '../../../service/canvas/seedCanvas';
import type { Account, Flow, FlowSession, SignIn } from '../Flow';
import type { World } from '../world/World';

const JOIN = 'video_concat';
const ACTIONS = [
  JOIN,
  JOIN,
  'video_shot_clips',
  'video_trim',
  'video_keyframe_grid',
  'video_script_breakdown',
] as const;

/** Two videos, and the actions of which the user wants one result each. */
function drawCanvas({ chance, service }: World, username: Account) {
  const video = { node_type: 'video', position_x: 0, position_y: 0, media: 'a mug' };
  const { id, nodeIds } = seedCanvas(service.state, { username, nodes: [video, video] });
  return { id, nodeIds, actions: [...new Set([chance.pick(ACTIONS), chance.pick(ACTIONS)])] };
}

function openEditor(
  { chance, time, log }: World,
  { api, isCurrent }: SignIn,
  canvas: ReturnType<typeof drawCanvas>,
): FlowSession {
  const document = createCanvasDocument(api, canvas.id);
  const derive = createDerivation({
    document,
    isAtWork: isNodeBusy,
    recordHistory() {},
    notify() {},
    reveal() {},
  });
  const joins = createConcats(document, isNodeBusy);
  void document.open();
  function reopen(): void {
    document.close();
    void document.open();
  }
  const cardsOf = (action: string) =>
    document
      .getState()
      .nodes.filter(({ editor_state }) => editor_state.canvas_derivative_spec?.action === action);
  /** Actions whose button has been pressed: the user waits for what comes of it, or clicks once more. */
  const asked = new Set<string>();
  async function deriveOnce(videoId: string, action: string): Promise<void> {
    const isFirst = !asked.has(action);
    asked.add(action);
    await derive(videoId, action, { max_grid_images: 2 });
    // A press meanwhile is ignored, and ends at once.
    if (isFirst) asked.delete(action);
  }
  const lastClicks = new Map<string, object>();
  const hasResult = (action: string) => cardsOf(action).some(({ current_version }) => current_version > 0);

  /** The join panel's button is pressed in any state: the controller alone must refuse. */
  function join(targetId: string | undefined): void {
    joins.open(targetId);
    const clips = canvas.nodeIds.map((source_node_id) => ({ source_node_id }));
    void joins.getState().concat.submit({ clips });
  }

  /** Derives when the canvas shows no card for the action, and runs the card again that has no result. */
  function press(action: string, isSecondClick = false): void {
    const [videoId = ''] = canvas.nodeIds;
    const { models, submittingNodeIds, recoveryNodeIds } = document.getState();
    if (!isCurrent() || !models || !document.findNode(videoId) || hasResult(action)) return;
    const cards = cardsOf(action);
    const working = cards.find(
      (card) => isNodeBusy(card) || [...submittingNodeIds, ...recoveryNodeIds].includes(card.id),
    );
    // A video that is being split is the only one that the page protects from a later press.
    const derivesAgain = isSecondClick || (working && action === 'video_shot_clips');
    log(`the user asks for ${action}, with ${cards.length} cards${working ? ' at work' : ''}`);
    if (action === JOIN) join((working ?? cards[0])?.id);
    else if (!cards[0] || derivesAgain) void deriveOnce(videoId, action);
    else if (!working && !asked.has(action)) void document.runNode(cards[0].id);
    if (isSecondClick) return;
    const click = {};
    lastClicks.set(action, click);
    // Nobody presses something else in the middle of a double click.
    const clickAgain = () => lastClicks.get(action) === click && press(action, true);
    if (!cards[0] && chance.happens(0.3)) time.after(chance.between(50, 900), clickAgain);
  }

  return {
    act() {
      if (document.getState().modelsError) reopen();
      for (const action of canvas.actions) press(action);
    },
    unfinished: () =>
      canvas.actions.flatMap((action) =>
        hasResult(action) ? [] : `${action} lacks a result: ${document.getState().notice}`,
      ),
    close: () => document.close(),
    faults: [[15, 'the editor is closed and opened again', reopen]],
  };
}

/** What the canvas makes of videos: each action adds cards and edges, and then runs the first card. */
export const canvasDerivatives: Flow = {
  name: 'canvasDerivatives',
  histories: 200,
  routes: canvasSubject.routes,
  scenarios: { canvasChange: [['revisionConflict', 0.04]], submit: [['revisionConflict', 0.04]] },
  start(world) {
    // The service would write a source video before probing it.
    world.service.state.files.pathOf = async () => 'video.mp4';
    const canvases = { main: drawCanvas(world, 'main'), other: drawCanvas(world, 'other') };
    return {
      open: (signIn) => openEditor(world, signIn, canvases[signIn.account]),
      charged: () =>
        world.service.paidTasks().map(({ owner, request }) => `${request.prompt} of ${owner.username}`),
      due: () => [],
      resendsRequests: true,
    };
  },
};

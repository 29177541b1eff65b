/*
 * Simulates a user who wants one or two results from each of up to three image nodes, and who
 * sometimes renames or moves a node in between. Progress is not counted here but read from a
 * node's `current_version`, so it survives closing and reopening the editor. Each `act` reopens
 * the editor if its models failed to load, may make an edit, and then tries every wish. The
 * canvases are seeded once per account in `start` and shared by that account's sessions.
 */
import { isNodeBusy } from '../../../pages/canvas/document/canvasNodes';
import { formFromEditorState } from '../../../pages/canvas/models/CanvasGenerationForm';
import { createCanvasDocument } from '../../../pages/canvas/store/createCanvasDocument';
import type { ComposerImageRef } from '../../../pages/forms/composer/ComposerImageRef';
import { canvasSubject } from '../../../service/canvas/canvasSubject';
import { seedCanvas } from '../../../service/canvas/seedCanvas';
import type { Account, Flow, FlowSession, SignIn } from '../Flow';
import { aPhoto } from '../forms/photoPages';
import type { World } from '../world/World';

const SETTINGS = { logical_model_key: 'image_vessa2_5', aspect_ratio: '1:1', resolution: '1K' };

/** The user wants so many results from a node, one after the other. */
interface Wish {
  nodeId: string;
  results: number;
  /** Attached at the first press only, since a draft ends with its editor. */
  images: ComposerImageRef[];
}

interface WishedCanvas {
  id: string;
  wishes: Wish[];
}

function drawCanvas({ chance, service }: World, username: Account): WishedCanvas {
  const nodes = Array.from({ length: chance.between(1, 3) }, () => ({
    node_type: 'image',
    position_x: 0,
    position_y: 0,
  }));
  const { id, nodeIds } = seedCanvas(service.state, { username, nodes });
  const file = aPhoto('photo.png');
  const image = {
    id: 'photo',
    file,
    url: '',
    fileName: file.name,
    role: 'reference',
    label: '',
    insertedToken: '',
  };
  // Each wish gets an array of its own around the shared image, so emptying one at its first press
  // leaves the others untouched.
  const wishes = nodeIds.map((nodeId) => ({
    nodeId,
    results: chance.between(1, 2),
    images: chance.happens(0.3) ? [image] : [],
  }));
  return { id, wishes };
}

function openEditor({ chance, log }: World, { api }: SignIn, canvas: WishedCanvas): FlowSession {
  const editor = createCanvasDocument(api, canvas.id);
  const reopen = () => {
    editor.close();
    void editor.open();
  };
  // Gives nothing while the document doesn't hold the node, so callers must cope with a missing
  // one.
  const anyNode = () =>
    editor.findNode(canvas.wishes[chance.between(0, canvas.wishes.length - 1)]?.nodeId ?? null);

  /** Presses "生成" whenever it is enabled and a result is missing. The prompt names the result that the user waits for. */
  function generate(wish: Wish): void {
    const { submittingNodeIds, recoveryNodeIds } = editor.getState();
    const node = editor.findNode(wish.nodeId);
    if (!node || node.current_version >= wish.results || isNodeBusy(node)) return;
    // A node may be submitting or in recovery without being busy by its own state. Pressing it
    // then could order the same result twice.
    if ([...submittingNodeIds, ...recoveryNodeIds].includes(node.id)) return;
    // With one result present and two wanted, the prompt reads `result 2 of` the node's id. It
    // stays the same after a failed run, since the version has not risen, so a repeated order can
    // be recognised.
    const prompt = `result ${node.current_version + 1} of ${node.id}`;
    log(`the user asks for ${prompt}`);
    // `splice(0)` hands over all images and empties the wish in the same step. The wish outlives
    // the editor, so later presses send none, also after a reopening.
    void editor.submitGeneration(node.id, formFromEditorState(SETTINGS, prompt), wish.images.splice(0));
  }

  function edit(): void {
    const node = anyNode();
    if (!node) return;
    // Either edit touches one node only: a new title, or a new horizontal position with the rest
    // of the node kept.
    if (chance.happens(0.5)) void editor.patchNode(node.id, { title: `标题 ${chance.between(1, 99)}` });
    else editor.applyLayout({ nodes: [{ ...node, position: { x: chance.between(0, 999), y: 0 } }] });
  }

  void editor.open();
  return {
    act() {
      const { models, modelsError } = editor.getState();
      if (modelsError) reopen();
      if (chance.happens(0.3)) edit();
      if (models) canvas.wishes.forEach(generate);
    },
    unfinished: () =>
      canvas.wishes.flatMap(({ nodeId, results }) => {
        // A node that can't be found counts as version 0 and so lacks a result. One with enough
        // results must also be free of recovery, or it could not be run again.
        if ((editor.findNode(nodeId)?.current_version ?? 0) < results) return [`${nodeId} lacks a result`];
        return editor.recoveryNeeded(nodeId) ? [`${nodeId} stays blocked`] : [];
      }),
    close: () => editor.close(),
    faults: [
      [15, 'the editor is closed and opened again', reopen],
      [8, 'the user stops a run', () => void editor.cancelRun(anyNode()?.id ?? '')],
    ],
  };
}

/** Runs of canvas nodes, between edits that raise the revision. Results stay on the canvas, so no file is due. */
export const canvasRuns: Flow = {
  name: 'canvasRuns',
  histories: 300,
  routes: canvasSubject.routes,
  scenarios: { canvasChange: [['revisionConflict', 0.04]], submit: [['revisionConflict', 0.04]] },
  start(world) {
    const canvases = { main: drawCanvas(world, 'main'), other: drawCanvas(world, 'other') };
    return {
      open: (signIn) => openEditor(world, signIn, canvases[signIn.account]),
      // A prompt names both node and result, so two equal entries mean that one result was paid
      // for twice.
      charged: () => world.service.paidTasks().map(({ request }) => String(request.prompt)),
      due: () => [],
      resendsRequests: true,
    };
  },
};

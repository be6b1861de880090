"""The queue of prompts and the one worker that runs them. Queue, history and results in memory die with the process."""
import hashlib
import json
import os
import re
import threading
import time
import traceback

import folder_paths
import pictures
from behaviour import BEHAVIOUR
from nodes import NODES
from validation import is_link


class Interrupted(Exception):
    pass


class PromptQueue:
    def __init__(self):
        self.changed = threading.Condition()
        self.running = None
        self.pending = []
        self.history = {}
        self.interrupted = False
        self.results = {}  # of each node, by everything that went into it
        self.tell = lambda kind, data, client=None: None
        self.show = lambda picture, client=None: None
        self.number = 0
        threading.Thread(target=self._work, daemon=True).start()

    def add(self, prompt_id, graph, extra, outputs, front=False):
        """An entry is [number, prompt id, graph, extra data, outputs]."""
        with self.changed:
            self.number += 1
            number = -self.number if front else self.number
            self.pending = sorted([*self.pending, [number, prompt_id, graph, extra, outputs]], key=lambda entry: entry[0])
            self.changed.notify()
        self.tell_status()
        return number

    def entries(self):
        with self.changed:
            running = [self.running] if self.running else []
            if BEHAVIOUR["busy"]:
                running = [*running, [0, "busy", {}, {}, []]]
            return {"queue_running": running, "queue_pending": list(self.pending)}

    def remove(self, ids=None):
        """Without ids: all that wait."""
        with self.changed:
            self.pending = [entry for entry in self.pending if ids is not None and entry[1] not in ids]
        self.tell_status()

    def interrupt(self):
        """Whatever works, also when somebody names a prompt."""
        with self.changed:
            self.interrupted = self.running is not None

    def free(self):
        self.results = {}

    def status(self):
        queue = self.entries()
        return {"exec_info": {"queue_remaining": len(queue["queue_running"]) + len(queue["queue_pending"])}}

    def tell_status(self):
        self.tell("status", {"status": self.status()})

    def _work(self):
        while True:
            with self.changed:
                while not self.pending:
                    self.changed.wait()
                self.running = self.pending.pop(0)
                self.interrupted = False
            run = Run(self, self.running)
            status = run.execute()
            with self.changed:
                self.history[run.id] = {"prompt": self.running, "outputs": run.shown, "status": status, "meta": {}}
                self.running = None
            run.tell("executing", {"node": None})
            self.tell_status()


class Run:
    """One prompt at work."""

    def __init__(self, queue, entry):
        _, self.id, self.graph, extra, self.outputs = entry
        self.queue = queue
        self.client = extra.get("client_id")
        self.node = None
        self.done = {}
        self.shown = {}
        self.messages = []
        self.keys = {}

    def execute(self):
        self.record("execution_start")
        keys = {id: self.key(id) for id in self.graph}
        self.record("execution_cached", nodes=[id for id, key in keys.items() if key in self.queue.results])
        try:
            for id in self.outputs:
                self.value(id)
        except Interrupted:
            self.record("execution_interrupted", **self.place())
        except Exception as failed:
            self.record(
                "execution_error",
                **self.place(),
                exception_type=type(failed).__name__,
                exception_message=str(failed),
                traceback=traceback.format_exc().splitlines(),
            )
        else:
            self.record("execution_success")
            return {"status_str": "success", "completed": True, "messages": self.messages}
        return {"status_str": "error", "completed": False, "messages": self.messages}

    def key(self, id):
        """Equal for two nodes that would do the same. As short for the last of a hundred as for the first."""
        if id in self.keys:
            return self.keys[id]
        node = self.graph[id]
        given = {
            name: [self.key(value[0]), value[1]] if is_link(value) else value
            for name, value in node.get("inputs", {}).items()
        }
        told = json.dumps([node["class_type"], given], sort_keys=True)
        self.keys[id] = hashlib.sha256(told.encode()).hexdigest()
        return self.keys[id]

    def value(self, id):
        if id in self.done:
            return self.done[id]
        known = self.queue.results.get(self.key(id))
        if known is None:
            node = self.graph[id]
            declared = {**NODES[node["class_type"]]["required"], **NODES[node["class_type"]]["optional"]}
            # It passes over what the node doesn't know.
            given = {
                name: self.value(value[0])[value[1]] if is_link(value) else value
                for name, value in node.get("inputs", {}).items()
                if name in declared
            }
            self.stop_when_interrupted()
            self.node = id
            self.tell("executing", {"node": id, "display_node": id})
            known = NODES[node["class_type"]]["run"](self, **given)
            self.queue.results[self.key(id)] = known
        if NODES[self.graph[id]["class_type"]]["saves"]:
            self.shown[id] = known
            self.tell("executed", {"node": id, "display_node": id, "output": known})
        self.done[id] = known
        return known

    def progress(self, value, most, latent):
        self.tell("progress", {"value": value, "max": most, "node": self.node})
        if "width" in latent:
            self.queue.show(pictures.gradient(64, 64, latent["seed"]), self.client)
        self.stop_when_interrupted()

    def wait_while_held(self, steps, all_steps):
        waited = 0
        while (most := BEHAVIOUR["heldAfter"]) is not None and steps >= most:
            self.stop_when_interrupted()
            time.sleep(0.02)
            waited += 1
            # On a busy machine somebody may have begun to listen after the step was told.
            if steps > 0 and waited % 50 == 0:
                self.tell("progress", {"value": steps, "max": all_steps, "node": self.node})

    def save(self, data, kind, prefix, ending):
        """Writes a result under the next free number, and tells of it as histories do."""
        subfolder, name = os.path.split(prefix)
        folder = os.path.join(folder_paths.folder(kind), subfolder)
        os.makedirs(folder, exist_ok=True)
        numbers = [int(found[1]) for file in os.listdir(folder) if (found := re.match(re.escape(name) + r"_(\d+)_", file))]
        file = f"{name}_{max(numbers, default=0) + 1:05}_{ending}"
        with open(os.path.join(folder, file), "wb") as target:
            target.write(data)
        return {"filename": file, "subfolder": subfolder, "type": kind}

    def stop_when_interrupted(self):
        if self.queue.interrupted:
            raise Interrupted

    def place(self):
        return {"node_id": self.node, "node_type": self.graph[self.node]["class_type"] if self.node else None}

    def record(self, kind, **data):
        """What the history keeps as well."""
        message = {"prompt_id": self.id, "timestamp": int(time.time() * 1000), **data}
        self.messages.append([kind, message])
        self.queue.tell(kind, message, self.client)

    def tell(self, kind, data):
        self.queue.tell(kind, {**data, "prompt_id": self.id}, self.client)

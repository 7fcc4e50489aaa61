#pragma once
// Planned:
//   Preparation prepare(const PortMappingSettings&);   // Router, or a failure word; perhaps a
//   listener that it has bound, and limits class Worker { static Result<Worker> start(Router,
//   Discovery&, const Cancellation&); };  // ends and removes the mapping when destroyed

// Written by korvane-proving-keys.
// clang-format off
#include "chain/proofs/profile/keys/verifying_keys.hpp"

namespace korvane::proofs {

const BuiltInKeys BUILT_IN_KEYS{
    .manifest = R"json({
  "schema": 2,
  "status": "engineering-frozen-native-relations",
  "relation_revision": "native-v1-economics-1",
  "suite": "KoalaBear-D8-Poseidon2-W24-digest12",
  "cryptographic_approval": false,
  "network_activation": false,
  "verification_only_process": false,
  "node_integration": false,
  "scope": "verifying keys of proofs without salts",
  "relations": [
    {
      "kind": "transaction",
      "capacity": 0,
      "network_activation": false,
      "cryptographic_approval": false,
      "parameters": {
        "log_blowup": 7,
        "num_queries": 41,
        "query_pow_bits": 20,
        "commit_pow_bits": 0,
        "batch_pow_bits": 20,
        "max_log_arity": 1,
        "log_final_poly_len": 0
      },
      "public_verifier_key": {
        "degree_bits": 9,
        "encoding": "PMMP-v1",
        "hex": "504d4d5001000100000000070000002900000014000000000000001400000001000000f70000000900000061000000024caa9036bdc17f000261f26a7e2a8720d728662df8e6dc329adaa24c8069757821754e6128445b7c6bcf8755b3c29471506755375888a26c2436f61248d39375a1adea57d05ec969cdbe5c2b11780d107269f831d5af42353822f123a74c0710",
        "sha256": "b0148707d5321a39d2e7fbac9ae1a963e1c877a859a0af8b0502d1922c52c291",
        "width": 247
      },
      "security": {
        "rows": 256,
        "main_width": 1392,
        "public_values": 101,
        "constraints": 2898,
        "constraint_degree": 3,
        "query_bits": 163
      },
      "performance": {
        "committed_rows": 65536
      }
    },
    {
      "kind": "settlement",
      "capacity": 576,
      "network_activation": false,
      "cryptographic_approval": false,
      "parameters": {
        "log_blowup": 8,
        "num_queries": 36,
        "query_pow_bits": 20,
        "commit_pow_bits": 0,
        "batch_pow_bits": 20,
        "max_log_arity": 1,
        "log_final_poly_len": 0
      },
      "public_verifier_key": {
        "degree_bits": 11,
        "encoding": "PMMP-v1",
        "hex": "504d4d5001000240020000080000002400000014000000000000001400000001000000610200000b00000061000000027b37d36275d64d34f8b4676aaa32582fc569ac42391b5e15584bcf60ec5519575fd1fb2af8895634c02824717c41667ae8b92273779fb57b864e0c40fced5a26c10f6853d046dc2cfdf5e0098b807a0c2c1fad6e5ffa3e06f85aaa6101105f07",
        "sha256": "c877d24688f54cf390eb645a93105cf03a2f2df09481a0fe5975cb64eaa21987",
        "width": 609
      },
      "security": {
        "rows": 1024,
        "main_width": 581,
        "public_values": 7050,
        "constraints": 19703,
        "constraint_degree": 3,
        "query_bits": 164
      },
      "performance": {
        "committed_rows": 524288
      }
    },
    {
      "kind": "issuance",
      "capacity": 3,
      "network_activation": false,
      "cryptographic_approval": false,
      "parameters": {
        "log_blowup": 8,
        "num_queries": 36,
        "query_pow_bits": 20,
        "commit_pow_bits": 0,
        "batch_pow_bits": 20,
        "max_log_arity": 1,
        "log_final_poly_len": 0
      },
      "public_verifier_key": {
        "degree_bits": 8,
        "encoding": "PMMP-v1",
        "hex": "504d4d50010003030000000800000024000000140000000000000014000000010000000a00000008000000610000000261ec79522617de34b7ba6a39a92ba9765a717406262e740c4dc39a305d0573309909190c63a68f39f5b194374d753a1fc1a0da3b3392ab7203f5eb64a2ec02011a863138a457744cabe5865378b4c47ceeb6f23948bade4d2d0a0379c59a167c",
        "sha256": "18dce86932f3a437d4d7a5be70b7f22bdaaf6d2a3c70b683e40aff058a38b1d6",
        "width": 10
      },
      "security": {
        "rows": 128,
        "main_width": 438,
        "public_values": 72,
        "constraints": 577,
        "constraint_degree": 3,
        "query_bits": 164
      },
      "performance": {
        "committed_rows": 65536
      }
    }
  ]
}
)json",
    .manifest_sha256 = "437fdae232ff4d1cd74b3bbaea072997da28d7dfe07a25389b7c1de0f89b023d",
    .unsalted = {
        BuiltInKey{"504d4d5001000100000000070000002900000014000000000000001400000001000000f70000000900000061000000024caa9036bdc17f000261f26a7e2a8720d728662df8e6dc329adaa24c8069757821754e6128445b7c6bcf8755b3c29471506755375888a26c2436f61248d39375a1adea57d05ec969cdbe5c2b11780d107269f831d5af42353822f123a74c0710",
                   "b0148707d5321a39d2e7fbac9ae1a963e1c877a859a0af8b0502d1922c52c291"},
        BuiltInKey{"504d4d5001000240020000080000002400000014000000000000001400000001000000610200000b00000061000000027b37d36275d64d34f8b4676aaa32582fc569ac42391b5e15584bcf60ec5519575fd1fb2af8895634c02824717c41667ae8b92273779fb57b864e0c40fced5a26c10f6853d046dc2cfdf5e0098b807a0c2c1fad6e5ffa3e06f85aaa6101105f07",
                   "c877d24688f54cf390eb645a93105cf03a2f2df09481a0fe5975cb64eaa21987"},
        BuiltInKey{"504d4d50010003030000000800000024000000140000000000000014000000010000000a00000008000000610000000261ec79522617de34b7ba6a39a92ba9765a717406262e740c4dc39a305d0573309909190c63a68f39f5b194374d753a1fc1a0da3b3392ab7203f5eb64a2ec02011a863138a457744cabe5865378b4c47ceeb6f23948bade4d2d0a0379c59a167c",
                   "18dce86932f3a437d4d7a5be70b7f22bdaaf6d2a3c70b683e40aff058a38b1d6"},
    },
    .salted = {
        BuiltInKey{"504d4d5001000100000000070000002900000014000000000000001400000001000000f7000000090000006100000002c9977b3d5a8b3f5dde1876537f738850f74bfd5d56296a37870ce27092b5844dfcca417b83f38a488bc6ef68dbaaba11e4f8d763537d7c373b367a133a51f862529b511bd39e6907067bea447cdffd686f4ee2138917041c0798b10b7e17141a",
                   "9088ab33ef379803bffe404f396bc0fb5f8f940bc6ed9aa3cb99ebbf57bd9783"},
        BuiltInKey{"504d4d5001000240020000080000002400000014000000000000001400000001000000610200000b00000061000000025a483e544a3dcd4cf8075d661628b84803f30a008ef87167afdf4250687d814c39a3727910db8e5e89cba8241e88706e9528cb6e5b7cb67078ad7529e06c4b3e702afb1108abbc51a8bb9637b4f9c43066da7f7407d1ee09231bbc2cb15eef3a",
                   "eecc94975b52f45f86f6a6b90d594f550dbdc328d273e61fa1b0df047e792708"},
        BuiltInKey{"504d4d50010003030000000800000024000000140000000000000014000000010000000a00000008000000610000000216a16a42efef446ecfc7980db94ac51441db5a3df9ade33c4b13c04e36d4d57b5bab762f57a5050611052f4c5418c6746c6a2409cad8d5792761f92c7018cd20b03a9b5faf2902226245576a6aca312b94d2d622c2d1cb2910289357e1226804",
                   "2de9f45f6bae9b925444202bcda7df83d5e77a53eca7d237647f4f1020162355"},
    },
};

}  // namespace korvane::proofs
